# The list transcoder to MP3. On the right stand: for list-long the file transcoder, for list-200 the libraries' tool
# started once for each file, and for list-200-to-10 (its memory alone counts) a list of 10 of these files.
long_flac
mkdir "$folder/short" "$folder/listed"
ffmpeg -nostdin -v error -i "$folder/long.flac" -t 3 "$folder/short/1.flac"
for ((i = 2; i <= 200; ++i)); do cp "$folder/short/1.flac" "$folder/short/$i.flac"; done
audio=KMT.AudioProperty
anew() { rm -f "$folder"/listed/*; run "$@"; }
for ((i = 0; i < runs; ++i)); do
  anew engine.list-long build/release/Examples/List "$folder/listed" "$folder/long.flac"
  anew tool.list-long build/release/transcode --set $audio.SampleRate=48000 --set $audio.BitrateMode=BitrateMode.Constant \
    --set $audio.Bitrate=128000 "$folder/long.flac" "$folder/out.mp3"
  anew engine.list-200 build/release/Examples/List "$folder/listed" "$folder"/short/*.flac
  anew tool.list-200 bash -c 'for f; do ffmpeg -nostdin -v error -i "$f" -ar 48000 -c:a libmp3lame -b:a 128k "$0/${f##*/}.mp3"; done' \
    "$folder/listed" "$folder"/short/*.flac
  anew tool.list-200-to-10 build/release/Examples/List "$folder/listed" "$folder"/short/{1..10}.flac
done
cp "$folder/engine.list-200" "$folder/engine.list-200-to-10"
row list-long
row list-200
row list-200-to-10
rm -r "$folder/short" "$folder/listed"
