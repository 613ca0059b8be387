import { readFile } from "node:fs/promises"
import { join } from "node:path"

/** The files that the application's page names: all that it needs before the first note. */
export const readFirstFiles = async (appDir: string): Promise<readonly string[]> => {
  const page = await readFile(join(appDir, "index.html"), "utf8").catch(() => "")
  return [...new Set(page.match(/(?<=")\/app\/assets\/[\w.-]+(?=")/g))]
}
