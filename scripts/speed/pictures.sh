# A turned JPEG of 24 million pixels to a JPEG within 1920 x 1080.
ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=6000x4000 -frames:v 1 -q:v 3 "$folder/photo.jpg"
exiftool -q -n -Orientation=6 -overwrite_original "$folder/photo.jpg"
for ((i = 0; i < runs; ++i)); do
  run engine.photo build/release/Examples/Stream photo "$folder/photo.jpg" >/dev/null
  run tool.photo ffmpeg -nostdin -v error -i "$folder/photo.jpg" -vf scale=720:1080 -q:v 3 -f mjpeg - >/dev/null
done
row photo
