# The long FLAC file to sound formats.
long_flac
audio=KMT.AudioProperty
bitrate=(--set $audio.SampleRate=44100 --set $audio.BitrateMode=BitrateMode.Constant --set $audio.Bitrate=128000)
for format in mp3 m4a wav; do
  case $format in
    mp3) ours=("${bitrate[@]}") theirs=(-c:a libmp3lame -b:a 128k) ;;
    m4a) ours=("${bitrate[@]}") theirs=(-c:a aac -b:a 128k) ;;
    wav) ours=() theirs=(-c:a pcm_s16le) ;;
  esac
  for ((i = 0; i < runs; ++i)); do
    run engine.$format build/release/transcode "${ours[@]}" "$folder/long.flac" "$folder/out.$format"
    run tool.$format ffmpeg -nostdin -v error -i "$folder/long.flac" "${theirs[@]}" "$folder/out.$format"
  done
  row $format
done
