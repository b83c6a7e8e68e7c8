# Twelve pieces of five seconds, out of order, from a minute of H.264 at 1080p with sound, to 720p.
hd_film
ffmpeg -nostdin -v error -i "$folder/film.mkv" -f lavfi -i sine=sample_rate=48000:duration=60 -c:v copy -c:a aac -ac 2 \
  "$folder/uncut.mkv"
clips='' inputs=()
for start in 35 10 50 0 25 45 5 55 20 40 15 30; do
  clips+="<clip file='uncut.mkv' in='$start' out='$((start + 5))'/>"
  inputs+=(-ss $start -t 5 -i "$folder/uncut.mkv")
done
echo "<timeline><video width='1280' height='720' rate='25'>$clips</video><audio rate='48000' channels='2'>$clips</audio></timeline>" \
  >"$folder/pieces.timeline"
for ((i = 0; i < runs; ++i)); do
  run engine.timeline build/release/transcode "$folder/pieces.timeline" "$folder/out.mp4"
  run tool.timeline ffmpeg -nostdin -v error "${inputs[@]}" -filter_complex 'concat=n=12:v=1:a=1[v][a];[v]scale=1280:720[s]' \
    -map '[s]' -map '[a]' -c:v libx264 -crf 24 -bf 3 -refs 3 -g 250 -c:a aac -movflags +faststart "$folder/out.mp4"
done
row timeline
