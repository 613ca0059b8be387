import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  request as send,
} from "node:http"
import type { AddressInfo } from "node:net"

/**
 * A proxy in front of the server, with the faults of those that people set up or that hotels have.
 */
export interface SmallProxy {
  readonly url: string
  /** The greatest size of a request in bytes. */
  limit: number
  /** Whether the proxy passes on the `Host` header. */
  tellsHost: boolean
  /** Whether the server's cookies reach the browser. */
  keepsCookies: boolean
  /** If set, every request is answered with this page, as in a network with a sign-in page. */
  page: string | null
  close(): void
}

export const openProxy = async (serverPort: number): Promise<SmallProxy> => {
  const pass = ({ url, method, headers }: IncomingMessage) => {
    const host = `127.0.0.1:${serverPort}`
    const told: IncomingHttpHeaders = proxy.tellsHost ? headers : { ...headers, host }
    // Browsers that are configured to use a proxy send the whole address.
    const path = url?.replace(/^http:\/\/[^/]+/, "")
    return send({ port: serverPort, host: "127.0.0.1", path, method, headers: told, agent: false })
  }

  const listener = createServer((request, response) => {
    const refuse = (status: number, page: string) => {
      request.resume()
      response.writeHead(status, { "Content-Type": "text/html" }).end(page)
    }
    if (proxy.page !== null) return refuse(200, proxy.page)
    if (Number(request.headers["content-length"]) > proxy.limit) {
      return refuse(413, "<h1>413 Request Entity Too Large</h1>")
    }
    const passed = pass(request)
    passed.on("response", answer => {
      const { "set-cookie": cookies, ...headers } = answer.headers
      response.writeHead(
        answer.statusCode!,
        proxy.keepsCookies && cookies ? { ...headers, "set-cookie": cookies } : headers,
      )
      answer.pipe(response)
    })
    passed.on("error", () => response.destroy())
    response.on("close", () => passed.destroy())
    request.pipe(passed)
  })
  listener.on("upgrade", (request, client, head) => {
    if (proxy.page !== null) return client.destroy()
    const passed = pass(request)
    passed.on("error", () => client.destroy())
    passed.on("response", () => client.destroy())
    passed.on("upgrade", (answer, server) => {
      const fields = Object.entries(answer.headers).map(([name, value]) => `${name}: ${value}`)
      client.write(["HTTP/1.1 101 Switching Protocols", ...fields, "", ""].join("\r\n"))
      server.write(head)
      for (const [from, to] of [
        [client, server],
        [server, client],
      ] as const) {
        from.pipe(to)
        from.on("error", () => to.destroy())
        from.on("close", () => to.destroy())
      }
    })
    passed.end()
  })
  await new Promise<void>(resolve => listener.listen(0, "127.0.0.1", resolve))

  const proxy: SmallProxy = {
    url: `http://127.0.0.1:${(listener.address() as AddressInfo).port}`,
    limit: Number.POSITIVE_INFINITY,
    tellsHost: true,
    keepsCookies: true,
    page: null,
    close: () => {
      listener.close()
      listener.closeAllConnections()
    },
  }
  return proxy
}
