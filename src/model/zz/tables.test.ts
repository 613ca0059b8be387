/*
 * Compares `kindCaps` and `codeLanguages` with the tables of a spec text. A table is found by the
 * start of its header, its rows begin two lines further down, and the first line without a leading
 * bar ends it.
 */
import { readFileSync } from "node:fs"
import { test, expect } from "vitest"
import { kindCaps } from "../blocks/blockKinds.ts"
import { codeLanguages } from "../blocks/codeLanguages.ts"
const lines = readFileSync("/work/shared/spec/piece-01.md","utf8").split("\n").slice(410,688)
const cells = (l:string)=>l.split("|").slice(1,-1).map(c=>c.trim())
/**
 * A row can stand for several kinds. "plain" is tested as no kind at all, and "any" with a made-up
 * one.
 */
const kindsOf=(c:string)=> c.startsWith("plain")?[undefined]: c.startsWith("any")?["zork"]: [...c.matchAll(/`(\w+)`/g)].map(m=>m[1])
test("flags",()=>{
  const h=lines.findIndex(l=>l.startsWith("| kind | `container`"))
  const names=cells(lines[h]!).slice(1).map(c=>c.replace(/`/g,""))
  let n=0
  for(let i=h+2;lines[i]!.startsWith("|");i++){const c=cells(lines[i]!);for(const k of kindsOf(c[0]!)){n++;
    // `names` lacks the first column, hence `j + 1`.
    names.forEach((f,j)=>expect([k,f,(kindCaps(k) as any)[f]]).toEqual([k,f,c[j+1]==="yes"]))}}
  // Makes sure that the loop has read the full table, since rows it missed would otherwise go
  // unnoticed.
  expect(n).toBe(29)
  const v=lines.findIndex(l=>l.startsWith("| kind | `markdownPrefix`"))
  const vn=cells(lines[v]!).slice(1).map(c=>c.replace(/`/g,"")); let m=0
  for(let i=v+2;lines[i]!.startsWith("|");i++){const raw=lines[i]!;const c=cells(raw);for(const k of kindsOf(c[0]!)){m++;
    // "none" stands for undefined. Other cells lose one quote or backtick at either end.
    vn.forEach((f,j)=>{const t=c[j+1]!;expect([k,f,(kindCaps(k) as any)[f]]).toEqual([k,f,t==="none"?undefined:t.replace(/^[`"]|[`"]$/g,"")])})}}
  expect(m).toBe(29)
  const l=lines.findIndex(x=>x.startsWith("| id | label | grammar"))
  const out:any[]=[]
  for(let i=l+2;lines[i]!.startsWith("|");i++){const c=cells(lines[i]!);const s=(t:string)=>t==="none"?undefined:t.replace(/^[`"]|[`"]$/g,"")
   out.push({id:s(c[0]!),...(s(c[1]!)&&{label:s(c[1]!)}),...(s(c[2]!)&&{grammar:s(c[2]!)}),aliases:[...c[3]!.matchAll(/"([^"]+)"/g)].map(m=>m[1])})}
  // The order of languages and aliases counts too. Two aliases are taken out first, so they may be
  // missing from the table.
  expect(codeLanguages.map(x=>({...x,aliases:x.aliases.filter(a=>a!=="tikzjax"&&a!=="katex")}))).toEqual(out)
})
