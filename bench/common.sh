# What the run scripts share. Sourced with the script's arguments: [rounds [seconds]].
#
# Servers get processors 0-3 and the load 4-7: where they share, the load is the limit. Those that
# are compared take turns and the median of the rounds counts, so that a busy machine disturbs all
# alike. The processor time of a request depends less on what else the machine is doing.
set -eu
cd "$(dirname "${BASH_SOURCE[0]}")/.."
rounds=${1-3} seconds=${2-2}

cmake/install-packages measure
cmake --preset release -DTAVRIK_BENCH=ON >/dev/null
built=build/release
build() { cmake --build --preset release --target "$@" >/dev/null; }

ulimit -n 16384
work=$(mktemp -d)
trap 'kill $(jobs -p) 2>/dev/null || :; wait; rm -r "$work"; uptime' EXIT
chmod 755 "$work"
mkdir "$work/docs" "$work/results"
head -c 4K /dev/urandom >"$work/docs/4k.txt"
head -c 1M /dev/urandom >"$work/docs/1m.txt"
openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost \
   -keyout "$work/certificate.key" -out "$work/certificate" 2>/dev/null
nginxTls="ssl_certificate $work/certificate; ssl_certificate_key $work/certificate.key;
   ssl_protocols TLSv1.3; ssl_session_tickets off;"
nginxPages="root $work; sendfile on; tcp_nopush on; location = /hello { return 200 'Hello, world!'; }"

# This one and the next few are below the ports that the system hands out by itself.
port=$((20000 + RANDOM % 10000))
declare -A process

# start NAME COMMAND...
start() {
   local name=$1
   shift
   : >"$work/$name.out"
   taskset -c "${processors-0-3}" "$@" >>"$work/$name.out" 2>&1 &
   process[$name]=$!
   sleep 0.5
   kill -0 $! || { cat "$work/$name.out" && exit 1; }
}

# address NAME START: waits for the server's line that is START, "://" and an address.
address() {
   until grep --only-matching --perl-regexp "^(?=$2://)(\w+ )?\K\w+://[0-9.:]+" "$work/$1.out"; do
      kill -0 "${process[$1]}" || return
      sleep 0.1
   done
}

# startAgent NAME [SETTINGS]
startAgent() {
   build agent
   cat >"$work/$1.xml" <<END
<config>
   <agent>
      <port>0</port><documentRoot>$work/docs</documentRoot>${2-}
      <certificateFile>$work/certificate</certificateFile><keyFile>$work/certificate.key</keyFile>
   </agent>
   <plugins/>
</config>
END
   start "$1" $built/examples/agent/agent "$work/$1.xml"
}

# startNginx NAME WORKERS SETTINGS
startNginx() {
   cat >"$work/$1.conf" <<END
daemon off;
worker_processes $2;
pid $work/$1.pid;
events { worker_connections 8192; }
http { access_log off; keepalive_requests 1000000000; $3 }
END
   start "$1" /usr/sbin/nginx -e "$work/$1.log" -c "$work/$1.conf"
}

# The clock ticks that a server and its children have used.
ticks() {
   local id=${process[$1]}
   for id in $id $(cat "/proc/$id/task/$id/children"); do cat "/proc/$id/stat"; done |
      awk '{ sum += $14 + $15 } END { print sum }'
}

# measure SERVER CASE WRK-ARGUMENTS...: one round. Keeps "requests-per-second microseconds-each".
measure() {
   local server=$1 case=$2 before
   shift 2
   before=$(ticks "$server")
   taskset -c 4-7 wrk -t"${threads-4}" -d"${seconds}s" "$@" >"$work/wrk"
   sed -n "/Non-2xx\|Socket errors/s/^/$server:/p" "$work/wrk" >&2
   awk -v used=$((($(ticks "$server") - before) * 1000000 / $(getconf CLK_TCK))) '
      $2 == "requests" { count = $1 }
      $1 == "Requests/sec:" { print $2, count ? used / count : 0 }' "$work/wrk" \
      >>"$work/results/$server, $case"
}

# compare "SERVER, CASE" "SERVER, CASE"
compare() {
   for results; do
      sort -g "$work/results/$results" | sed -n "$(((rounds + 1) / 2))p"
   done | xargs | awk -v first="$1" -v second="$2" '{
      printf "%-32s %7d/s, %6.1f us each | %-32s %7d/s, %6.1f us each | ratio %.2f\n",
             first, $1, $2, second, $3, $4, $1 / $3 }'
}

# kilobytes SERVER VmRSS|VmHWM
kilobytes() { awk -v key="$2:" '$1 == key { print $2 }' "/proc/${process[$1]}/status"; }

# weighIdleConnections SERVER ADDRESS: while the server has no freed memory to use again.
weighIdleConnections() { python3 bench/idleConnections.py "${process[$1]}" "$2"; }
