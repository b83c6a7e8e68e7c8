# The long FLAC file to WMA, and a minute of H.264 at 1080p to WMV at 720p, with the bitrates of a new profile.
long_flac
hd_film
property=KMT.VideoProperty
for ((i = 0; i < runs; ++i)); do
  run engine.wma build/release/transcode "$folder/long.flac" "$folder/out.wma"
  run tool.wma ffmpeg -nostdin -v error -i "$folder/long.flac" -c:a wmav2 -b:a 192k "$folder/out.wma"
done
row wma
for ((i = 0; i < runs; ++i)); do
  run engine.wmv build/release/transcode --set $property.Width=1280 --set $property.Height=720 "$folder/film.mkv" \
    "$folder/out.wmv"
  run tool.wmv ffmpeg -nostdin -v error -i "$folder/film.mkv" -vf scale=1280:720 -c:v wmv2 -b:v 3200k -maxrate 3200k \
    -bufsize 9600k -g 75 "$folder/out.wmv"
done
row wmv
