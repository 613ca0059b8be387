/*
 * Tests the asset routes, and the article previews, over HTTP against a running server. An upload
 * takes three steps in order: presign announces the digest, PUT sends the bytes, and complete
 * accepts them if they are whole. The server and its two accounts are shared by all tests, so what
 * one test stores is still there for the next.
 */
import { createHash } from "node:crypto"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"

let server: TestServer
let ada: TestAccount
let eve: TestAccount

beforeAll(async () => {
  server = await startTestServer()
  ada = await createAccount(server, "Ada")
  eve = await createAccount(server, "Eve")
})
afterAll(() => server.close())

const request = (account: TestAccount, method: string, path: string, body?: string | object) =>
  fetch(server.url + path, {
    method,
    // The server is restarted between requests, which no open connection survives.
    headers: { cookie: account.cookie, connection: "close" },
    body: typeof body === "object" ? JSON.stringify(body) : body,
  })

/**
 * The size counts characters, which equals the bytes only while the texts are plain ASCII.
 */
const fileOf = (text: string) => ({
  sha256: createHash("sha256").update(text).digest("hex"),
  size: text.length,
  mime: "text/html",
})

const presign = async (account: TestAccount, text: string) =>
  (await request(account, "POST", "/api/assets/presign", fileOf(text))).json()

const complete = async (account: TestAccount, text: string) =>
  (await request(account, "POST", "/api/assets/complete", fileOf(text))).status

test("a file is stored once it is whole, and never served as a page", async () => {
  const page = "<script>alert(document.cookie)</script>"
  const { sha256 } = fileOf(page)
  const { exists, url } = await presign(ada, page)
  expect(exists).toBe(false)
  // The upload itself succeeds, since damage is reported only by the complete step. The
  // announcement outlasts that failure, so the right bytes can follow without another presign.
  expect((await request(ada, "PUT", url, "damaged")).ok).toBe(true)
  expect(await complete(ada, page)).toBe(400)
  expect((await request(ada, "GET", `/api/assets/${sha256}`)).status).toBe(404)

  expect((await request(ada, "PUT", url, page)).ok).toBe(true)
  expect(await complete(ada, page)).toBe(200)
  expect((await presign(ada, page)).exists).toBe(true)
  await server.restart()
  const found = await (await request(ada, "GET", `/api/assets/${sha256}`)).json()
  // The type is told as data here, while the content below goes out as a plain stream of bytes.
  expect(found.mime).toBe("text/html")
  const answer = await request(ada, "GET", found.url)
  expect(await answer.text()).toBe(page)
  const headers = ["content-type", "content-disposition", "x-content-type-options", "cache-control"]
  expect(headers.map(name => answer.headers.get(name))).toEqual([
    "application/octet-stream",
    "attachment",
    "nosniff",
    "no-store",
  ])
  expect(answer.headers.get("content-security-policy")).toContain("sandbox")
})

test("knowing a digest doesn't give the file away", async () => {
  const { url } = await presign(ada, "secret")
  await request(ada, "PUT", url, "secret")
  expect(await complete(ada, "secret")).toBe(200)
  // Presign tells Eve only about her own files. It also announces the digest for her, so
  // completing fails for want of her own upload, not of an announcement.
  expect((await presign(eve, "secret")).exists).toBe(false)
  expect(await complete(eve, "secret")).toBe(400)
  expect((await request(eve, "GET", url)).status).toBe(404)
})

// Each row spoils one field of a valid request, so a single check decides the status. The limit
// itself, 100 * 1024 * 1024 = 104,857,600 bytes, still passes. Only the size is declared, and no
// content is sent.
test.each<[string, object, number]>([
  ["an id that is a path", { sha256: "../../notes.sqlite" }, 400],
  ["an empty file", { size: 0 }, 400],
  ["more than 100 MB", { size: 104_857_601 }, 413],
  ["a type that is none", { mime: "text/html\r\nX: y" }, 415],
  ["exactly 100 MB", { size: 104_857_600 }, 200],
])("an upload of %s", async (_, change, status) => {
  const answer = await request(ada, "POST", "/api/assets/presign", {
    ...fileOf("x"),
    ...change,
  })
  expect(answer.status).toBe(status)
})

// The dots and the slash are encoded because `fetch` would resolve a plain `../` before sending
// the request.
test.each(["%2e%2e%2fnotes.sqlite", "A".repeat(64), `${"a".repeat(64)}%00`])(
  "no file is looked for under %s",
  async id => {
    for (const path of [`/api/assets/${id}`, `/api/assets/${id}/content`]) {
      expect((await request(ada, "GET", path)).status).toBe(404)
    }
  },
)

test("article previews come from what the server has, never from the address", async () => {
  const preview = (url: string) =>
    request(ada, "GET", `/api/zevrin/preview?url=${encodeURIComponent(url)}`)
  const known = await preview("https://zevrin.example/zevrin/articles/abc")
  expect(await known.json()).toMatchObject({ articleId: "abc" })
  // The id `abc` is known, but the address is the test server's own, so a known id alone isn't
  // enough.
  expect((await preview(`${server.url}/zevrin/articles/abc`)).status).toBe(404)
  expect((await preview("https://zevrin.example/zevrin/articles/constructor")).status).toBe(404)
})
