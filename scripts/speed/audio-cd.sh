# The image of an audio CD with one long track to FLAC.
long_flac
ffmpeg -nostdin -v error -i "$folder/long.flac" -f s16le "$folder/disc.bin"
truncate -s /2352 "$folder/disc.bin"
printf 'FILE "disc.bin" BINARY\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n' >"$folder/disc.cue"
for ((i = 0; i < runs; ++i)); do
  run engine.cd-flac build/release/Examples/AudioCd "$folder/disc.cue" "$folder"
  rm "$folder/Track 01.flac"
  run tool.cd-flac ffmpeg -nostdin -v error -f s16le -ar 44100 -ac 2 -i "$folder/disc.bin" -compression_level 3 \
    "$folder/out.flac"
done
row cd-flac
rm "$folder"/disc.*
