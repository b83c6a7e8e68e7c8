# The long FLAC file to sound formats, and a song of four minutes to those that are encoded in stretches.
long_flac
ffmpeg -nostdin -v error -stream_loop 3 -i "$folder/minute.flac" "$folder/song.flac"
audio=KMT.AudioProperty
bitrate=(--set $audio.SampleRate=44100 --set $audio.BitrateMode=BitrateMode.Constant --set $audio.Bitrate=128000)
for name in mp3 m4a wav song.mp3 song.m4a; do
  format=${name#song.} source=$folder/long.flac
  [ $format = $name ] || source=$folder/song.flac
  case $format in
    mp3) ours=("${bitrate[@]}") theirs=(-c:a libmp3lame -b:a 128k) ;;
    m4a) ours=("${bitrate[@]}") theirs=(-c:a aac -b:a 128k) ;;
    wav) ours=() theirs=(-c:a pcm_s16le) ;;
  esac
  for ((i = 0; i < runs; ++i)); do
    run engine.$name build/release/transcode "${ours[@]}" "$source" "$folder/out.$format"
    run tool.$name ffmpeg -nostdin -v error -i "$source" "${theirs[@]}" "$folder/out.$format"
  done
  row $name
done
