/**
 * Downloads a URL as raw bytes, and throws on an HTTP error status, which fetch alone lets pass.
 */
export const fetchBytes = async (url: string): Promise<ArrayBuffer> => {
  const response = await fetch(url)
  if (!response.ok) throw new Error(`${response.status} ${url}`)
  return response.arrayBuffer()
}
