# A minute of H.264 at 1080p to the streams of a DVD and of a Blu-ray disc, with the settings of the client.
hd_film
theirs=(-c:v mpeg2video -g 12 -bf 2 -mpv_flags +strict_gop -trellis 1 -lmax 260000 -subcmp satd -mbcmp satd)
for ((i = 0; i < runs; ++i)); do
  run engine.dvd build/release/transcode --set KMT.VideoProperty.Encoding=Encoding.Video.Dvd "$folder/film.mkv" "$folder/out.mpg"
  run tool.dvd ffmpeg -nostdin -v error -i "$folder/film.mkv" -vf scale=720:576 "${theirs[@]}" \
    -b:v 8500k -maxrate 9800k -bufsize 1835008 -f dvd -muxrate 10080000 "$folder/out.mpg"
  run engine.m2ts build/release/transcode "$folder/film.mkv" "$folder/out.m2ts"
  run tool.m2ts ffmpeg -nostdin -v error -i "$folder/film.mkv" "${theirs[@]}" \
    -b:v 20M -maxrate 38880k -bufsize 9781248 "$folder/out.m2ts"
done
row dvd
row m2ts
