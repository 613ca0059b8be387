// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { pushRecentEmoji, readRecentEmoji, recentEmojiPref } from "./recentChoices.ts"

test("the emoji picked last come first, each of them once, and what is none is dropped", () => {
  // Neither 7 nor the long text is an emoji, the second 🌱 is a duplicate, and 📚 loses its spaces.
  recentEmojiPref.writeRaw(JSON.stringify(["🌱", 7, "🌱", "a text that is too long", " 📚 "]))
  expect(readRecentEmoji()).toEqual(["🌱", "📚"])
  expect(pushRecentEmoji("📚")).toEqual(["📚", "🌱"])
  // Pushes 32 emoji, 0x1f600 to 0x1f61f, so the oldest fall off.
  for (let code = 0x1f600; code < 0x1f620; code++) pushRecentEmoji(String.fromCodePoint(code))
  expect(readRecentEmoji()).toHaveLength(18)
  expect(readRecentEmoji()[0]).toBe(String.fromCodePoint(0x1f61f))
})
