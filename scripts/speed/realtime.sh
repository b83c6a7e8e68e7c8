# Realtime streams into a pipe, with the defaults of their names: the long FLAC file, and a minute of H.264 at 1080p.
# Below each row: the milliseconds from the program's start to its first byte, at the beginning and from the middle.
long_flac
hd_film
first_byte() { # COMMAND...
  local begin=${EPOCHREALTIME/[.,]/}
  { "$@" 2>/dev/null </dev/null || true; } | { head -c 1 | grep -qa '' && echo $(((${EPOCHREALTIME/[.,]/} - begin) / 1000)); }
}
soonest() { # COMMAND...
  for ((i = 0; i < runs; ++i)); do first_byte "$@"; done | sort -n | sed -n 1p
}
for name in mp3 dvd avc-ts; do
  input=$folder/film.mkv middle=30
  case $name in
    mp3) input=$folder/long.flac middle=$((minutes * 30)) theirs=(-c:a libmp3lame -b:a 192k -f mp3) ;;
    dvd) theirs=(-vf scale=720:576 -c:v mpeg2video -g 12 -bf 2 -mpv_flags +strict_gop -trellis 1 -lmax 260000
      -subcmp satd -mbcmp satd -b:v 6M -minrate 6M -maxrate 6M -bufsize 1835008 -f dvd -muxrate 10080000) ;;
    avc-ts) theirs=(-c:v libx264 -b:v 8M -maxrate 8M -bufsize 8M -f mpegts) ;;
  esac
  for ((i = 0; i < runs; ++i)); do
    run "engine.live-$name" build/release/Examples/Stream $name "$input" | cat >/dev/null
    run "tool.live-$name" ffmpeg -nostdin -v error -i "$input" "${theirs[@]}" - | cat >/dev/null
  done
  row "live-$name"
  for from in 0 $middle; do
    ours=$(soonest build/release/Examples/Stream $name "$input" "$from")
    tools=$(soonest ffmpeg -nostdin -ss "$from" -i "$input" "${theirs[@]}" -)
    awk -v from="$from" -v ours="$ours" -v tools="$tools" 'BEGIN {
      printf "%-16s %6d ms %18s   %6d ms %18s   %6.2f\n", "  from " from " s", ours, "", tools, "", ours / tools }'
  done
done
