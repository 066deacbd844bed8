// Echo with gSOAP: keep-alive, a thread for each connection. Prints its address.

#include <netinet/in.h>
#include <pthread.h>

#include "AgentBinding.nsmap"
#include "soapH.h"

int __ns1__Echo(struct soap* soap, struct _ns1__Echo* call, struct _ns1__EchoResponse* answer) {
   answer->text = call->text;
   return SOAP_OK;
}

static void* Serve(void* soap) {
   soap_serve(soap);
   soap_end(soap);
   soap_free(soap);
   return NULL;
}

int main(void) {
   struct soap* const listener = soap_new1(SOAP_IO_KEEPALIVE | SOAP_C_UTFSTRING);
   listener->max_keep_alive = 0;  // no limit
   listener->socket_flags = MSG_NOSIGNAL;
   struct sockaddr_in address;
   socklen_t size = sizeof(address);
   if (!soap_valid_socket(soap_bind(listener, "127.0.0.1", 0, 1024)) ||
       getsockname(listener->master, (struct sockaddr*)&address, &size) != 0)
      return 1;
   printf("http://127.0.0.1:%d\n", ntohs(address.sin_port));
   // Output into a pipe is buffered, so without the flush a waiting reader wouldn't get the
   // address.
   fflush(stdout);

   while (soap_valid_socket(soap_accept(listener))) {
      pthread_t thread;
      if (pthread_create(&thread, NULL, Serve, soap_copy(listener)) != 0) return 1;
      pthread_detach(thread);
   }
   return 1;
}
