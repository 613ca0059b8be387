/**
 * The frames that a device sends over the sync socket. For tests of the socket, and for more
 * devices than there could be sync clients. In an answer the line begins after `headLength` bytes.
 */
export const headLength = 6

const number = (value: number, bytes: number): Buffer => {
  const buffer = Buffer.alloc(bytes)
  buffer.writeUIntBE(value, 0, bytes)
  return buffer
}

const frame = (stream: number, typeAndFlags: number, ...body: Buffer[]): Buffer =>
  Buffer.concat([number(stream, 4), number(typeAndFlags, 2), ...body])

const payload = (metadata: string, data = ""): Buffer[] => {
  const first = Buffer.from(metadata)
  return [number(first.length, 3), first, Buffer.from(data)]
}

const forever = 0x7fffffff

/** The protocol version, the keep-alive times and two empty MIME types. */
export const setUpFrame = (metadata: string): Buffer =>
  frame(
    0,
    0x500,
    number(0x10000, 4),
    number(forever, 4),
    number(forever, 4),
    number(0, 2),
    ...payload(metadata),
  )

/** `credit` is the number of lines that the server may send without a further request. */
export const requestFrame = (
  metadata: string,
  data: string,
  credit = forever,
  stream = 1,
): Buffer => frame(stream, 0x1900, number(credit, 4), ...payload(metadata, data))

export const requestMoreFrame = (credit: number): Buffer => frame(1, 0x2000, number(credit, 4))

/** The server answers with the same data. */
export const keepAliveFrame = (data: Buffer): Buffer => frame(0, 0x0c80, data)
