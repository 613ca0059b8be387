/*
 * Measures which functions use the processor while a bench page runs one outline step, and prints
 * them by their own time and by their total time. It serves the built page, profiles only the
 * second of two steps in each round, and adds up the samples by function and line.
 */
import { chromium } from "playwright-core"
import { preview } from "vite"
const server = await preview({ configFile:false, build:{outDir:"/tmp/ol/bench"}, preview:{port:0}})
const b = await chromium.launch({ executablePath: "/usr/bin/chromium" })
const page = await b.newPage({ viewport:{width:1000,height:900}})
await page.goto(server.resolvedUrls!.local[0]+"bench/page/typing.html")
await page.evaluate(`bench.showOutline(5000)`); await page.waitForTimeout(900)
const c = await page.context().newCDPSession(page)
await c.send("Profiler.enable"); await c.send("Profiler.setSamplingInterval",{interval:50})
const [odd, even] = process.argv[2]==="zoom" ? ["bench.zoomTo('b20')","bench.zoomTo(null)"] : ["bench.foldTop()","bench.foldTop()"]
const N=12, self = new Map<string,number>(), total = new Map<string,number>()
// Sixteen rounds run, but the first 4 are thrown away, so the sums cover the 12 that `top` divides
// by.
for (let r=0;r<N+4;r++){
 await page.evaluate(odd); await page.waitForTimeout(200)
 await c.send("Profiler.start"); await page.evaluate(even); const { profile } = await c.send("Profiler.stop"); await page.waitForTimeout(300)
 if (r<4) continue
 const byId = new Map(profile.nodes.map(n=>[n.id,n])), dt = profile.timeDeltas!
 const parent = new Map<number,number>(); for (const n of profile.nodes) for (const k of n.children??[]) parent.set(k,n.id)
 const name=(m:any)=>m.callFrame.functionName+":"+m.callFrame.lineNumber
 profile.samples!.forEach((id,i)=>{ const n=byId.get(id)!
 self.set(name(n),(self.get(name(n))??0)+dt[i]!/1000)
 // Walks from the sampled node up to the root. `seen` counts a recursive function once per sample,
 // or its total could exceed the time measured.
 const seen=new Set<string>(); for(let at:number|undefined=id;at!==undefined;at=parent.get(at)){const k=name(byId.get(at)!); if(!seen.has(k)){seen.add(k); total.set(k,(total.get(k)??0)+dt[i]!/1000)}} })
}
const top=(m:Map<string,number>,k:number)=>[...m].sort((a,b)=>b[1]-a[1]).slice(0,k).map(([n,v])=>`${(v/N).toFixed(2)} ${n}`).join("\n")
console.log("SELF\n"+top(self,30)); console.log("TOTAL\n"+top(total,50))
await b.close(); await server.close(); process.exit()
