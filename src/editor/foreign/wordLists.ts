/**
 * Word writes the items of a list as paragraphs that begin with their marks. Here they become lists
 * again, one inside the other.
 */
export const restoreWordLists = (root: Element): void => {
  for (const mark of root.querySelectorAll("[style*='mso-list:Ignore']")) {
    const item = mark.closest("p[style*='mso-list']")
    if (!item) continue
    const tag = /^\D?$/.test(mark.textContent!.trim()) ? "ul" : "ol"
    const level = Number(/level([1-9])/.exec(item.getAttribute("style")!)?.[1] ?? 1)
    mark.remove()
    let list: Element | null = null
    for (let depth = 1; depth <= level; depth++) {
      const last: Element | null = list ? list.lastElementChild : item.previousElementSibling
      const goesOn =
        last && (depth < level ? /^[uo]l$/.test(last.localName) : last.localName === tag)
      const next: Element = goesOn ? last : item.ownerDocument.createElement(tag)
      if (!goesOn && list) list.append(next)
      else if (!goesOn) item.before(next)
      list = next
    }
    const entry = item.ownerDocument.createElement("li")
    list!.append(entry)
    entry.append(item)
  }
}
