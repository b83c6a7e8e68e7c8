# A minute of H.264 at 1080p to 720p, with the settings of the client, which are nearly those of the libraries.
hd_film
property=KMT.VideoProperty
for codec in avc hevc; do
  case $codec in
    avc) theirs=(libx264 -crf 24 -bf 3 -refs 3) ;;
    hevc) theirs=(libx265 -crf 28 -tag:v hvc1 -x265-params bframes=3:ref=3:weightb=1:log-level=none) ;;
  esac
  for ((i = 0; i < runs; ++i)); do
    run engine.$codec build/release/transcode --set $property.Encoding=Encoding.Video.${codec^} \
      --set $property.Width=1280 --set $property.Height=720 "$folder/film.mkv" "$folder/out.mp4"
    run tool.$codec ffmpeg -nostdin -v error -i "$folder/film.mkv" -vf scale=1280:720 -c:v "${theirs[@]}" -g 250 \
      -movflags +faststart "$folder/out.mp4"
  done
  row $codec
done
