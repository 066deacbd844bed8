"""Prints what a connection costs a server that asks once and then rests: PROCESS ADDRESS"""
import re, socket, ssl, sys, urllib.parse

process, address = sys.argv[1], urllib.parse.urlparse(sys.argv[2])
context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
context.check_hostname, context.verify_mode = False, ssl.CERT_NONE


def resident():
    return int(re.search(r"VmRSS:\s*(\d+)", open(f"/proc/{process}/status").read())[1])


def ask():
    connection = socket.create_connection((address.hostname, address.port))
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    if address.scheme == "https":
        connection = context.wrap_socket(connection)
    connection.sendall(b"GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n")
    assert connection.recv(1000).startswith(b"HTTP/1.1 200")
    return connection


ask()
before = resident()
idle = [ask() for _ in range(2000)]
print(f"{len(idle)} idle connections: {(resident() - before) / len(idle):.1f} KB each")
