/*
 * Looks up the codes and names that a spec text mentions in the sources, and prints those it can't
 * find. Nothing is asserted, so the printed lists are the result.
 */
import { readFileSync } from "node:fs"
import { execSync } from "node:child_process"
import { test } from "vitest"
import { messages } from "../i18n/messages.ts"
const spec = readFileSync("/work/shared/spec/piece-01.md","utf8").split("\n")
test("codes",()=>{
  const part = spec.slice(1971,2021).join("\n")
  const codes = [...part.matchAll(/`([a-z]\w+\.\w+)`/g)].map(m=>m[1]!)
  console.log("missing texts", [...new Set(codes)].filter(c=>!Object.hasOwn(messages,c)))
  // `grep -q` exits with an error when it finds nothing, and `execSync` then throws. So the catch
  // branch is the one that reports a code.
  console.log("never thrown", [...new Set(codes)].filter(c=>{ try { execSync(`grep -rqF '"${c}"' src --include=*.ts --include=*.tsx --exclude-dir=texts`); return false } catch { return true } }))
})
test("names",()=>{
  const src = execSync("grep -rhoE 'export (const|let|function\\*?|async function|class|interface|type|abstract class) \\w+' src --include=*.ts --include=*.tsx").toString().split("\n").map(l=>l.split(" ").at(-1)!)
  const set = new Set(src)
  const missing = new Set<string>()
  for (const [from,to] of [[410,1163],[1163,1702],[1971,2021]] as const) {
    const t = spec.slice(from,to).join("\n")
    for (const m of t.matchAll(/`([a-zA-Z]\w+)` \(/g)) if(!set.has(m[1]!)) missing.add(m[1]!)
    // In table rows only the first cell counts. It has index 1, since the text before the leading
    // bar is empty.
    for (const l of t.split("\n")) if (l.startsWith("| `")) for (const m of l.split("|")[1]!.matchAll(/`(\w+)`/g)) if(!set.has(m[1]!)) missing.add(m[1]!)
  }
  console.log("not exported", [...missing].join(" "))
})
