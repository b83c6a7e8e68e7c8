# A DVD a tenth as long as the other sources: copied at half its size, and analysed.
seconds=$((minutes * 6))
ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=720x576:rate=25:duration=$seconds \
  -f lavfi -i sine=sample_rate=48000:duration=$seconds -ac 2 -target pal-dvd -bf 2 -b:a 192k "$folder/dvd.vob"
scripts/make-discs "$folder/dvd" dvd-of "$folder/dvd.vob"
half=$(($(stat -c %s "$folder/dvd.vob") / 2))
for ((i = 0; i < runs; ++i)); do
  run engine.dvd-copy sh -c 'mkdir "$1" && exec build/release/Examples/ShrinkDvd "$0" "$1" "$2" None' "$folder/dvd" "$folder/out.d" $half
  run tool.dvd-copy ffmpeg -nostdin -v error -i "$folder/dvd.vob" -c:v mpeg2video -g 15 -bf 2 \
    -b:v $((half * 8 / seconds - 192000)) -maxrate 9800k -bufsize 1835008 -c:a copy -f dvd "$folder/out.vob"
  run engine.dvd-analysis build/release/Examples/ShrinkDvd "$folder/dvd" full >/dev/null
  run tool.dvd-analysis ffmpeg -nostdin -v error -i "$folder/dvd.vob" -an -vf idet,cropdetect -f null -
done
row dvd-copy
row dvd-analysis
rm -rf "${folder:?}/dvd" "$folder/dvd.vob"
