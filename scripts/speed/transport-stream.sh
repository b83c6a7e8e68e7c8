# A transport stream of 1 GB (at 30 minutes) to packets of 192 bytes, and back.
ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=720x576:duration=10 -f lavfi -i sine=duration=10:sample_rate=48000 \
  -c:v mpeg2video -b:v 4M -minrate 4M -maxrate 4M -bufsize 1835k -c:a ac3 -b:a 192k "$folder/stream.mkv"
ffmpeg -nostdin -v error -stream_loop $((minutes * 6 - 1)) -i "$folder/stream.mkv" -c copy "$folder/stream.ts"
build/release/Examples/TransportStream bdav "$folder/stream.ts" "$folder/stream.m2ts"
for way in 'ts-to-192 bdav ts m2ts' 'ts-to-188 188 m2ts ts'; do
  read -r name form from to <<<"$way"
  for ((i = 0; i < runs; ++i)); do
    run "engine.$name" build/release/Examples/TransportStream "$form" "$folder/stream.$from" "$folder/out.$to"
    run "tool.$name" ffmpeg -nostdin -v error -i "$folder/stream.$from" -c copy "$folder/out.$to"
  done
  row "$name"
done
rm "$folder"/stream.* "$folder"/out.*
