# A DVD title and a Blu-ray title to MP4, a tenth as long as the other sources. The tool reads the same VOB or .m2ts
# file, with the settings of Client/FilmSettings.h, which are nearly those of the libraries.
seconds=$((minutes * 6))
source_for() { # SIZE
  echo -f lavfi -i testsrc2=size=$1:rate=25:duration=$seconds -f lavfi -i "$(tones 48000 $seconds)" -c:a ac3
}
ffmpeg -nostdin -v error $(source_for 720x576) -target pal-dvd -aspect 16:9 "$folder/dvd.vob"
ffmpeg -nostdin -v error $(source_for 1280x720) -c:v libx264 -preset ultrafast -g 24 -f mpegts -mpegts_m2ts_mode 1 \
  "$folder/bluray.m2ts"
for file in dvd.vob bluray.m2ts; do
  kind=${file%.*}
  scripts/make-discs "$folder/$kind" $kind-of "$folder/$file"
  for ((i = 0; i < runs; ++i)); do
    run engine.$kind-title sh -c 'mkdir "$2" && exec build/release/Examples/Disc "$0" "$1" 1 "$2"' $kind "$folder/$kind" "$folder/out.d"
    run tool.$kind-title ffmpeg -nostdin -v error -i "$folder/$file" -c:v libx264 -crf 24 -bf 3 -refs 3 -g 250 -keyint_min 1 -b:a 128k -movflags +faststart "$folder/out.mp4"
  done
  row $kind-title
  rm -rf "${folder:?}/$kind" "$folder/$file"
done
