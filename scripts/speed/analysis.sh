# Fields and black bars of a 1080p film, from 250 pictures in its middle.
hd_film
for ((i = 0; i < runs; ++i)); do
  run engine.analysis build/release/Examples/Analyse "$folder/film.mkv" >/dev/null
  run tool.analysis ffmpeg -nostdin -v error -ss 30 -i "$folder/film.mkv" -frames:v 250 -vf idet,cropdetect -f null -
done
row analysis
