import { expect, test } from "vitest"
import { appLink } from "#model/links/appLinks.ts"
import { parseInternalLink, webLink, zoomPath } from "./linkForms.ts"
import { handOffTarget } from "./linkSharing.ts"

const note = "5d1f0c6e-7b1a-4c5e-9a43-2f8b6e0d4a11"
const block = "a3e2b7d4-0c59-4f8e-b6a1-71d9c2e5f322"
const site = "https://notes.example"
const origins = [site, "https://here.example:8443"]

test("links that the application makes lead back into it", () => {
  for (const blockId of [undefined, block]) {
    const link = { objectId: note, ...(blockId && { blockId }) }
    expect(parseInternalLink(appLink(note, blockId))).toEqual(link)
    expect(parseInternalLink(webLink(note, blockId))).toEqual(link)
  }
  expect(appLink(note)).toBe(`morvi-os://o/${note}`)
})

test.each([
  [`  morvi-os://o/${note.toUpperCase()}/ `, { objectId: note }],
  [`morvi-os:/o/${note}`, null],
  [`plenk-os://open?id=${note}`, { objectId: note }],
  [`plenk-os://open?id=${note}&x=1`, null],
  [`${site}/app/#${zoomPath(note, block)}`, { objectId: note, blockId: block, zoom: true }],
  [`${site}/app/?debug#/o/${note}`, { objectId: note }],
  [`${site}/app/#/o/${note}?x=1`, null],
  [`${site}/o/${note}#top`, null],
  [`https://here.example:8443/o/${note}/b/${block}`, { objectId: note, blockId: block }],
  [`https://here.example/o/${note}`, null],
  [`https://me:secret@notes.example/o/${note}`, null],
  [`${site}/o/${note}\\b`, null],
  [`${site}/app/#/o/main`, null],
  [`javascript://notes.example/o/${note}`, null],
  [`/o/${note}`, null],
  [`${site}/o/${note}${" ".repeat(5)}x`, null],
])("%s", (link, expected) => {
  expect(parseInternalLink(link, origins)).toEqual(expected)
})

test("a link goes to the desktop application only when the user has just followed it there", () => {
  const page = {
    pref: true,
    desktop: true,
    href: `http://here.example/app/#/o/${note}`,
    navigation: "navigate",
    alreadyDone: false,
  }
  expect(handOffTarget(page)).toEqual({ objectId: note })
  for (const change of [
    { pref: false },
    { desktop: false },
    { alreadyDone: true },
    { navigation: "reload" },
    { navigation: "back_forward" },
    { href: "http://here.example/app/#/journal" },
  ]) {
    expect(handOffTarget({ ...page, ...change })).toBeNull()
  }
})
