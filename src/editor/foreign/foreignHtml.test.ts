// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest"
import { inlineToMarkdown } from "#exchange/markdown/markdownInlineWriter.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { setToaster, type Toast } from "#shared/lib/toasts.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import { growsTooFast } from "../../../harness/growth.ts"
import { htmlClipboardSpecs, readClipboardBlocks } from "../content/blockClipboard.ts"
import { clipboardHasFiles } from "../content/clipboardFiles.ts"
import { editorSchema } from "../content/schema.ts"
import { htmlFragmentToContent } from "./foreignTables.ts"
import { parseClipboardHtml, pastedHtmlToBlocks } from "./pastedHtml.ts"

// Two tests install a toaster that pushes into an array of their own. Taking it out after each
// test keeps the messages of later tests out of those arrays.
afterEach(() => setToaster(null))

/** Each block as a line with its level, kind and text. Tables show their cells. */
const outline = (specs: readonly BlockSpec[] | null, level = 0): string[] =>
  (specs ?? []).flatMap(({ kind, content, props, children }) => {
    // A table keeps its text in props.cells, as rows of inline content, so its own content is not
    // read here. Two rows of two cells come out as "a|b/c|d". A line break within a cell stays
    // "\n", while other blocks show it as "⏎".
    const cells = kind === "table" ? (props!.cells as BlockSpec["content"][][]) : null
    const text = cells
      ? cells.map(row => row.map(cell => inlineToMarkdown(cell)).join("|")).join("/")
      : inlineToMarkdown(content).replaceAll("\n", "⏎")
    // One dash stands for each level. A block without a kind shows its bare text, so "-b" is a
    // plain child and "-done: b" a ticked one. A block with a kind but no text keeps the blank
    // behind the colon, as in "divider: ".
    const line = `${"-".repeat(level)}${kind ? `${kind}: ` : ""}${text}`
    // Children follow their parent directly, so the flat list is in document order and the dashes
    // alone tell the nesting.
    return [line, ...outline(children ?? [], level + 1)]
  })

/**
 * The second argument is the plain text that lies on the clipboard beside the HTML. Without
 * bullets, items of an unordered list become blocks without a kind. A result of null reads as an
 * empty list, so a case can't tell the two apart.
 */
const read = (html: string, text = "", bullets = false): string[] =>
  outline(pastedHtmlToBlocks(html, text, editorSchema, { bullets }))

/**
 * Many cases carry this link as a piece of formatting that has to survive. If the HTML were
 * reduced to its words, the result would have a bare "e" and differ from the Markdown below.
 */
const link = '<a href="https://e.com/">e</a>'
const written = "[e](https://e.com/)"

test("formulas of web pages arrive as TeX", () => {
  // There is no TeX annotation in here, so the expected TeX has to be built from the MathML
  // elements themselves.
  const math = (inner: string) => `<math><semantics><mrow>${inner}</mrow></semantics></math>`
  // KaTeX puts each formula on the page twice, as MathML and as drawn spans hidden from screen
  // readers. The word "drawn" is missing from the expected texts, so a reader that takes both
  // copies fails.
  const katex = (inner: string) =>
    `<span class="katex"><span class="katex-mathml">${math(inner)}</span><span class="katex-html" aria-hidden="true">drawn</span></span>`
  const square = "<msup><mi>c</mi><mn>2</mn></msup>"
  const sum =
    '<munderover><mo>∑</mo><mrow><mi>i</mi><mo>=</mo><mn>1</mn></mrow><mi>n</mi></munderover><mfrac><mi mathvariant="double-struck">R</mi><msqrt><mi>sin</mi><mo>\u2061</mo><mi>x</mi></msqrt></mfrac>'
  // With an annotation, its TeX is taken: the comment from "%" to the line end goes, while the
  // escaped "\%" stays. An empty closing fence becomes "\right.", since TeX wants a partner for
  // "\left". Formulas between "\(" and "\)" are read in running text but not in inline code.
  const cases: [string, string][] = [
    [`<p>so ${katex(`<mi>E</mi><mo>=</mo><mi>m</mi>${square}`)} is</p>`, "so $E=mc^{2}$ is"],
    [
      `<p><span class="katex-display">${katex(sum)}</span></p>`,
      "$$∑_{i=1}^{n}\\frac{\\mathbb{R}}{\\sqrt{\\sin x}}$$",
    ],
    [
      '<math><semantics><mi>x</mi><annotation encoding="application/x-tex">\\xi % a\n + 5\\%</annotation></semantics></math>',
      "$\\xi + 5\\%$",
    ],
    [
      math('<mo fence="true">{</mo><mfrac><mi>a</mi><mi>b</mi></mfrac><mo fence="true"></mo>'),
      "$\\left\\{\\frac{a}{b}\\right.$",
    ],
    [`<p>a \\(b_n\\) ${link} <code>\\(c\\)</code></p>`, `a $b_n$ ${written} \`\\(c\\)\``],
    ['<p>a <img class="mwe" alt="{\\displaystyle E=mc^{2}}" src="x.svg"></p>', "a $E=mc^{2}$"],
  ]
  // Comparing with a list of one text also checks that the formula doesn't split its paragraph
  // into several blocks.
  for (const [html, text] of cases) expect(read(html)).toEqual([text])
})

test("raised and lowered signs make no other number of the one before them", () => {
  // Without raised digits, 1847 with a note 3 would read as 18473. A hyphen and an en dash both
  // become the raised minus, as in 10⁻⁶ and s⁻¹. Signs in brackets stay as they are, since the
  // bracket already parts them from the number, and so do the letters of "5th" and the "−/−" with
  // its slash.
  const cases: [string, string][] = [
    ["1847<sup>3</sup>", "1847³"],
    ["12 m<sup>2</sup>, H<sub>2</sub>O, 10<sup>-6</sup> s<sup>–1</sup>", "12 m², H₂O, 10⁻⁶ s⁻¹"],
    ['5<span style="font-size:0.6em;vertical-align:super">7</span>', "5⁷"],
    ['1848<sup><a href="https://e.com/"><span>3</span></a></sup>', "1848[³](https://e.com/)"],
    ["1849<sup>3, 4</sup>", "1849³, ⁴"],
    ["IC<sub>50</sub>, Ca<sup>2+</sup>, Il6<sup>−/−</sup>", "IC₅₀, Ca²⁺, Il6−/−"],
    ["1850<sup><b>[</b>3<b>]</b></sup>, the 5<sup>th</sup>", "1850**[**3**]**, the 5th"],
  ]
  for (const [html, text] of cases) expect(read(`<p>${html}</p>`)).toEqual([text])
})

test("lists, headings and code arrive as what they were", () => {
  // Each case has a name, the HTML and the expected outline. Some results are easy to break: the
  // bold wrapper of Google Docs with normal weight makes nothing bold, and a page with an h1 has
  // its headings moved down by one, so h1 and h3 give h2 and h4. In an ordered list, a heading in
  // an item becomes a numbered item, and the item behind a code block keeps its number as the text
  // "3. ". List levels that hold nothing but a deeper list are dropped, so a copy from an inner
  // list starts at the top level.
  const cases: [string, string, string[]][] = [
    [
      "Google Docs",
      `<meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-1"><h2 dir="ltr"><span style="font-size:16pt">Title</span></h2><p dir="ltr"><span style="color:#000000;font-weight:700;white-space:pre-wrap;">bold</span><a href="https://e.com/" style="text-decoration:none;"><span style="color:#1155cc;text-decoration:underline;">e</span></a></p><ul><li dir="ltr"><p role="presentation"><span>one</span></p></li><ul><li><p>two</p></li><li><p>three</p></li></ul></ul></b><br class="Apple-interchange-newline">`,
      ["h2: Title", `**bold**${written}`, "one", "-two", "-three"],
    ],
    [
      "Word",
      `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style><!-- p.MsoNormal {margin:0} --></style></head><body lang=ZH-CN><!--StartFragment--><p class=MsoNormal><b><span lang=EN-US>粗体</span></b><span style='color:red'>红</span><o:p></o:p></p><p class=MsoNormal><a href="https://e.com/">e</a></p><!--EndFragment--></body></html>`,
      ["**粗体**红", written],
    ],
    [
      "a web page",
      `<main><div><h1>A</h1><h3>B</h3></div><p>x ${link}<br>y</p><blockquote><p>q</p><p>r</p></blockquote><pre><code class="hljs language-ts">a\n<b>b</b>\n</code></pre><hr><p> </p></main>`,
      ["h2: A", "h4: B", `x ${written}`, "y", "quote: q⏎r", "code: a⏎b", "divider: "],
    ],
    [
      "a code editor",
      `<meta charset='utf-8'><div style="color: #ccc;font-family: 'Fira Code', monospace;white-space: pre;"><div><span style="color: #569cd6;">if</span><span> a:</span></div><div><span>    __b__()</span></div><br><div># c</div></div>`,
      ["code: if a:⏎    __b__()⏎⏎# c"],
    ],
    [
      "a name from a code editor",
      `<div style="font-family: monospace;white-space: pre;"><div><span style="color: #569cd6;font-weight: bold;">a</span>${link}</div></div>`,
      [`a${written}`],
    ],
    [
      "nested lists",
      `<ol><li><h2>a</h2><ul><li>b<ol><li>c ${link}</li></ol></li></ul></li><li><pre>d</pre></li><li><ul><li>e</li></ul></li></ol>`,
      ["numbered: a", "-b", `--numbered: c ${written}`, "code: d", "3. ", "-e"],
    ],
    [
      "a copy from the midst of an inner list",
      `<ul><li><ul><li><ul><li>a ${link}</li></ul></li><li>b</li></ul></li><li>c</li></ul>`,
      [`a ${written}`, "b", "c"],
    ],
    [
      "an address as text",
      `<p>see https://e.com/a, ${link}</p>`,
      [`see [https://e.com/a](https://e.com/a), ${written}`],
    ],
    [
      "what lists and code hold beside their own elements",
      `<ul>a<!-- b --><li>c</li></ul><pre><code>d</code>\n<code>e</code></pre>${link}`,
      ["a", "c", "code: d⏎e", written],
    ],
    [
      "code whose lines are elements",
      `<pre><code><div>a</div><div>  <b>b</b></div><div><br></div><div>c</div></code></pre><pre><span style="display: block;">d</span><span style="display: block;">e</span></pre>${link}`,
      ["code: a⏎  b⏎⏎c", "code: d⏎e", written],
    ],
    [
      "names and prompts in code",
      `<pre>DROP ROLE <em><code>name</code></em>;</pre><pre><code>$ </code>make\ndone</pre>${link}`,
      ["code: DROP ROLE name;", "code: $ make⏎done", written],
    ],
    [
      "a list of links",
      '<p>a</p><a href="https://e.com/" style="display: block;">e</a><a href="https://e.com/" style="display: block;"><span style="display: block;">e</span>f</a>',
      ["a", written, written, "[f](https://e.com/)"],
    ],
    [
      "posts",
      `<div style="white-space: pre-wrap;">a ${link}\n  b</div><div style="white-space: normal;">c\nd</div>`,
      [`a ${written}`, "  b", "c d"],
    ],
    [
      "boxes side by side",
      `<a href="https://e.com/" style="display: flex;"><span>e</span><span><svg></svg></span></a><a href="https://e.com/" style="display: flex;">e</a><div style="display: flex;"><span>a</span><span>b ${link}</span></div>`,
      [written, written, "a", `b ${written}`],
    ],
    [
      "words on lines of their own",
      `<div><strong style="display: block;">a</strong>b<small style="display: block;">c</small>d<span style="display: block;"></span>e<i style="display: block; position: absolute;"></i> <x-math style="display: inline-block;"><x-line style="display: block;"></x-line></x-math>${link}</div>`,
      ["**a**", "b", "c", "d", `e ${written}`],
    ],
    [
      "elements of a page's own",
      `<x-post style="display: block;"><x-line style="display: block;">a</x-line><x-line style="display: block;">b ${link}</x-line></x-post>`,
      ["a", `b ${written}`],
    ],
    [
      "a post with a card below its text",
      `<div style="white-space: pre-wrap;">a\nb ${link}\nc<div>card</div></div>`,
      ["a", `b ${written}`, "c", "card"],
    ],
    [
      "lines that only browsers know",
      `<center>a</center>b<nav>c</nav>${link}<details><summary>d</summary>e</details>f`,
      ["a", "b", "c", written, "d", "e", "f"],
    ],
    ["terms", `<dl><dt>a</dt><dt>b</dt><dd>c ${link}</dd></dl>`, ["a", "b", `c ${written}`]],
    ["a link around a card", `<a href="https://e.com/"><div>a</div></a>`, ["[a](https://e.com/)"]],
    [
      "a row of this application",
      `<strong><a class="wiki-link" href="#/o/1" data-wiki-link="1" data-wiki-label="L">L</a></strong> <span data-wiki-link="2">#tag</span><mark style="background-color:#bbf7d0">m</mark>`,
      ["**[[1|L]]** [[2]]==m=="],
    ],
  ]
  // The name is passed as the message, so that a failure tells which of the cases broke.
  for (const [name, html, expected] of cases) expect(read(html), name).toEqual(expected)
  // With bullets switched on, a plain item gets the kind "bullet", but an item that holds a
  // heading becomes that heading instead.
  expect(read(`<ul><li>a</li><li><h2>b</h2></li></ul>${link}`, "", true)).toEqual([
    "bullet: a",
    "h2: b",
    written,
  ])
})

test("text markers of word processors stay, other colours behind words don't", () => {
  // The attributes stand in single quotes, so they must not contain any themselves.
  const marked = (attributes: string) => `<p>a <span style='${attributes}'>b</span> ${link}</p>`
  const docs = marked("background-color:#ffff00;")
  // The same yellow is a highlight in the first three, where something names a word processor: an
  // mso-highlight style, the id of a Google Docs wrapper or a LibreOffice generator tag. The last
  // one has no such sign, so its colour is taken for the look of a page and dropped.
  expect([
    read(marked("background:yellow;mso-highlight:yellow")),
    read(`<b style="font-weight:normal" id="docs-internal-guid-1">${docs}</b>`),
    read(`<meta name="generator" content="LibreOffice 24.2">${marked("background: #ffff00")}`),
    read(marked("background-color: #ffff00;")),
  ]).toEqual([...Array(3).fill([`a ==b== ${written}`]), [`a b ${written}`]])
})

test("pictures of web pages arrive between the texts, without icons", () => {
  // Collects the messages of all cases below, so the check at the end also fails if a case shows
  // one that it shouldn't, or if the message comes twice.
  const toasts: string[] = []
  setToaster({ show: ({ id }) => void toasts.push(id), dismiss: () => {} })
  const image = '<img src="https://e.com/a.png?w=9" alt="x">'
  const pictures = (html: string) => {
    const specs = pastedHtmlToBlocks(html, "", editorSchema) ?? []
    // Describes a block by its kind, text, picture address and the kinds of its children, leaving
    // out what is missing. "a image" is thus a block without a kind whose child is a picture. An
    // empty array of children is truthy and would leave a blank at the end.
    return specs.map(({ kind, content, props, children }) =>
      [kind, inlineToMarkdown(content), props?.src, children?.map(child => child.kind)]
        .filter(Boolean)
        .join(" "),
    )
  }
  const picture = "image https://e.com/a.png?w=9"
  // A picture splits a paragraph, but goes before a heading and behind a table, which stay whole.
  // A caption becomes the text of the picture's block. An address in data-src wins over an inline
  // placeholder. The picture with a width of 16 is dropped, and one whose alt text is an emoji
  // turns into that emoji.
  const cases: [string, string[]][] = [
    [image, [picture]],
    [`<p>a ${image} b</p>`, ["a", picture, "b"]],
    [
      `<h2>a<a href="https://e.com/">${image}<b>b</b></a></h2>`,
      [picture, `h2 a[**b**](https://e.com/)`],
    ],
    [
      `<figure><a href="x">${image}</a><figcaption>a <i>b</i></figcaption></figure>`,
      ["image a *b* https://e.com/a.png?w=9"],
    ],
    [`<b style="font-weight:normal"><ul><li>a${image}</li></ul></b>`, ["a image"]],
    [`<table><tr><td>a${image}</td><td>b</td></tr></table>c`, ["table a\nb", picture, "c"]],
    ['<img src="data:image/gif;base64,R0" data-src="https://e.com/b">', ["image https://e.com/b"]],
    [
      `a<img src="https://e.com/i.png" width="16">${link}<img src="file:///c.png">`,
      [`a${written}`],
    ],
    [`<p>a<img alt="👍🏽" src="https://e.com/t.svg">${link}</p>`, [`a👍🏽${written}`]],
  ]
  for (const [html, expected] of cases) expect(pictures(html), html).toEqual(expected)
  // A message says that pictures from somebody's disk can't be pasted.
  expect(toasts).toEqual(["pictures-lost"])
})

test("lists of word processors keep their levels and lose their marks", () => {
  // Imitates Word, which writes no list elements: the level stands in the mso-list style, here
  // with a line end in its midst, and the mark is ordinary text in a span styled as "Ignore",
  // between conditional comments.
  const item = (level: number, mark: string, text: string) =>
    `<p class=MsoListParagraph style='mso-list:l0 level${level}\r\nlfo1'><![if !supportLists]><span><span style='mso-list:Ignore'>${mark}<span>&nbsp; </span></span></span><![endif]>${text}</p>\r\n`
  const items = [item(1, "·", "a"), item(2, "o", "b"), item(3, "1.", "c"), item(2, "o", "d")]
  // The plain text of the same copy, with a tab behind each mark and Windows line ends. Its last
  // two lines belong to the items that are added next.
  const text = "•\ta\r\no\tb\r\n1.\tc\r\no\td\r\n1)\te\r\n1.1.\tf\r\n"
  items.push(item(1, "1)", "e"), item(2, "1.1.", "f"))
  // Levels 1, 2, 3 and 2 give no dash, one, two and one. Bullets vanish, while "1." and "1)" turn
  // into the kind "numbered". The mark "1.1." has several parts and stays as text.
  expect(read(items.join(""), text)).toEqual([
    "a",
    "-b",
    "--numbered: c",
    "-d",
    "numbered: e",
    "-1.1. f",
  ])
  // What a text can refer to, as in "see b)" and "见第（二）条", stays.
  const named = [
    item(1, "一、", "a"),
    item(2, "（一）", "b"),
    item(1, "a)", "c"),
    item(2, "a.", "d"),
  ]
  // Of these marks just "a." becomes a numbered item. "a)" stays in the text, although "1)" above
  // did not.
  expect(read(named.join(""))).toEqual(["一、a", "-（一）b", "a) c", "-numbered: d"])
  // Here the list elements carry the structure, and the bullets and tabs exist in the plain text
  // alone. They must not leak into the items.
  expect(read("<ul><li>a</li><li>b</li></ul>", "\t•\ta\n\t•\tb")).toEqual(["a", "b"])
  expect(read("<p>a <b>b</b></p><p>c</p>", "a b\n\nc")).toEqual(["a **b**", "c"])
  // Typed numbers and dashes are no Markdown.
  const typed = "<div><b>1. a</b></div><div>- b</div><div><b>2.&nbsp;c</b></div>"
  // The numbers and the dash stay literal text instead of making list items. The non-breaking
  // blank behind "2." arrives as an ordinary one.
  expect(read(typed, "1. a\n- b\n2. c")).toEqual(["**1. a**", "- b", "**2. c**"])
})

test("the items of a checklist stay open or done", () => {
  // The inner item has its box inside a paragraph and a checked attribute with an empty value,
  // which still counts as ticked. The last item has no box and so gets no kind, though it is in
  // the same list.
  const onPage = `<ul><li><input type="checkbox"> a<ul><li><p><input type="checkbox" checked=""> b</p></li></ul></li><li>c</li></ul>`
  expect(read(onPage, " a\n b\nc")).toEqual(["todo: a", "-done: b", "c"])
  // Here the state is in aria-checked, and a small picture draws the box. Neither the picture nor
  // its alt text, "checked" or "unchecked", may show up in the result.
  const item = (isDone: boolean, text: string) =>
    `<li role="checkbox" aria-checked="${isDone}"><img src="data:," width="17.6px" alt="${isDone ? "" : "un"}checked"><p>${text}</p></li>`
  expect(read(`<ul>${item(true, "a")}${item(false, "b")}</ul>`, "a\nb")).toEqual([
    "done: a",
    "todo: b",
  ])
})

test("lists of a mail that Outlook has written lose their marks in the browser, too", () => {
  // Unlike Word's own HTML, this has no mso-list style, and the class name has a prefix. What is
  // left to tell the level is the left margin, and the mark is a span in a symbol font.
  const item = (margin: string, mark: string, text: string) =>
    `<p class="m_1MsoListParagraph" style="margin-left:${margin}"><span lang="EN-US"><u></u><span style="font-family:Symbol"><span>${mark}<span style="font:7pt &quot;Times New Roman&quot;">&nbsp;&nbsp; </span></span></span><u></u>${text}</span></p>`
  // 36pt is the first level, and 1in, which is 72pt, the second. The third item returns to 36pt
  // and so to the top.
  const items = [item("36pt", "·", "a"), item("1in", "o", "b"), item("36pt", "§", "c")]
  const text = "·       a\n\no   b\n\n§  c"
  expect(read(items.join(""), text)).toEqual(["a", "-b", "c"])
  // 0.5in and 1.27cm are both 36pt, so the items are on one level despite their different units.
  // The second has the number 3 where 2 would follow, and therefore keeps it as text.
  expect(read(item("0.5in", "1.", "a") + item("1.27cm", "3.", "b"), "a\nb")).toEqual([
    "numbered: a",
    "3. b",
  ])
})

test("tables keep their grid within the limits of a paste", () => {
  // Whole toasts are kept, since the check at the end compares both their id and the first number
  // in their text.
  const toasts: Toast[] = []
  setToaster({ show: toast => void toasts.push(toast), dismiss: () => {} })
  // In the first case "a" spans two columns and two rows. htmlTableToCells fills the spanned
  // places with empty arrays, which are truthy, so "c" skips columns 0 and 1 of the second row and
  // lands in column 2. Tables within a cell become one line for each row. A table of a single cell
  // is no table: its content arrives as blocks, and a blank one leaves nothing.
  const cases: [string, string[]][] = [
    [
      "<table><col width=64><tr height=20><td colspan=2 rowspan=2>a</td><td>b</td></tr><tr><td>c</td></tr><tr><td>d<td><td>e</table>",
      ["table: a||b/||c/d||e"],
    ],
    ["<table><tr><td><ul><li>a</li><li>b</li></ul></td></tr></table>", ["a", "b"]],
    [
      "<table><tr><td>a<table><tr><td>b</td><td> c </td></tr><tr><td></td></tr></table></td><td>d<button>x</button></td></tr></table>",
      ["table: a\nb c|d"],
    ],
    [
      "<table><tr><td>a<h3>b</h3> c<p>d</p> <p>e</p></td><td><table><tr><td><p>f</p><p>g</p>h</td></tr></table></td></tr></table>",
      ["table: a\nb\nc\nd\ne|f g h"],
    ],
    [
      "<table><tr><td><p>a</p><b>b</b> <i>c</i>\n<u>d</u></td><td>e</td></tr></table>",
      ["table: a\n**b** *c* d|e"],
    ],
    [
      `<table><tr><td><table><tr><td> <b>a</b><p>b ${link}</p></td><td>c</td></tr></table></td><td>d</td></tr></table>`,
      [`table: a b ${written} c|d`],
    ],
    ["<table><caption>a</caption><tr><td>b</td><td>c</td></tr></table>", ["a", "table: b|c"]],
    [
      "<table><tr><td><table><caption>a</caption><tr><td>b</td></tr></table></td><td>c</td></tr></table>",
      ["table: a\nb|c"],
    ],
    ["<table><caption>a</caption><tr><td>b</td></tr></table>", ["a", "b"]],
    ["<p>x</p><table><tr><td> </td></tr></table>", ["x"]],
  ]
  for (const [html, expected] of cases) expect(read(html), html).toEqual(expected)
  const row = (columns: number) => `<tr>${"<td>a</td>".repeat(columns)}</tr>`
  // Gives rows first and columns second, the reverse of its parameters. The first block must be
  // the table, or the access to its cells throws.
  const size = (columns: number, rows: number) => {
    const html = `<table>${row(columns).repeat(rows)}</table>`
    const cells = pastedHtmlToBlocks(html, "", editorSchema)![0]!.props!.cells as unknown[][]
    return [cells.length, cells[0]!.length]
  }
  // 60 columns are cut to 50. The number of rows that are kept depends on the width of the table,
  // which is why 1000 rows of three cells end at 666.
  expect([size(60, 2), size(3, 1000)]).toEqual([
    [2, 50],
    [666, 3],
  ])
  // Sixty cells have 59 tabs between them. Three lines with the same number of tabs are read as
  // one table of plain text, which is too wide as well. Just its message matters here, so the
  // blocks are ignored.
  const line = Array(60).fill("a").join("\t")
  readClipboardBlocks(fakeClipboard({ "text/plain": `${line}\n${line}\n${line}` }))
  // A message says that a part of the table was cut off.
  expect(toasts.map(({ id, text }) => `${id} ${/\d+/.exec(text)}`)).toEqual([
    "table-paste-cut 2",
    "table-paste-cut 666",
    "table-paste-cut 3",
  ])
})

test("text has the colours that someone gave it, not that of its page", () => {
  // Browsers write the computed style of the page into copied elements, including the colour of
  // its ordinary text. That colour says nothing about the author's wish.
  const page = 'style="color: rgb(55, 65, 81); -webkit-text-stroke-width: 0px;"'
  const own = (color: string) => `style="-webkit-text-stroke-width: 0px; color: ${color};"`
  // The numbers are the positions of the nodes that should have a text colour. In the first case
  // the red words are as long as the other two together, ten characters each, and must still count
  // as coloured. In the last, #374151 is the same grey as rgb(55, 65, 81) above and gets no mark.
  const cases = [
    [`<span ${page}>some </span><b ${own("red")}>longer red</b><i ${page}> text</i>`, [1]],
    [`<span ${page}>see </span><a href="https://e.com" ${page}>a longer link</a>`, []],
    [`<b ${own("#374151")}>some </b><i ${own("red")}>red</i><b ${own("#374151")}> text</b>`, [1]],
  ] as const
  for (const [html, colored] of cases) {
    const content = htmlFragmentToContent(parseClipboardHtml(html, "")!, editorSchema)
    // Nodes without marks may lack the property altogether, hence the default.
    const isColored = ({ marks = [] }: (typeof content)[number]) =>
      marks.some(({ type }) => type === "textColor")
    expect(
      content.flatMap((node, at) => (isColored(node) ? [at] : [])),
      html,
    ).toEqual(colored)
  }
})

test("every blank of a note's own text arrives", () => {
  // Hides the outer function of this name. It reads inline content instead of blocks, so that
  // blanks at the ends and line breaks can be compared.
  const read = (html: string) =>
    inlineToMarkdown(htmlFragmentToContent(parseClipboardHtml(html, "")!, editorSchema))
  // The first two are marked as text of a note, by data-pm-slice and by break-spaces, and keep
  // double blanks and those at the ends. In the others runs of blanks collapse, but a lone blank
  // between two formatted words must survive. keepBlanks turns it into a non-breaking one before
  // parsing, and textOf turns it back.
  expect([
    read("<p data-pm-slice='1 1 []'>a  b </p>"),
    read("<meta charset=utf-8><span style='white-space: break-spaces;'> a  b</span>"),
    read("<p>\n  a\n  b </p>"),
    // Browsers copy a blank beside other markup like this.
    read("<p>a<span>&nbsp;</span><b>b</b></p>"),
    read("<figure>a</figure><b>b</b><span> </span><i>c</i> d"),
    read("<b>a</b><span> <br></span><i>b</i>"),
  ]).toEqual(["a  b ", " a  b", "a b", "a **b**", "a\n**b** *c* d", "**a** \n*b*"])
})

// Each row has the plain text, the HTML and whether the files should win. Words or a table in the
// HTML mean that the files are a by-product, while a mere picture means that they are what was
// copied. Without HTML it depends on the text: one that lists the files counts as files, other
// words don't.
test.each([
  ["cells of a spreadsheet", "a\tb", "<table><tr><td>a</td><td>b</td></tr></table>", false],
  ["words of an office program", "Minutes", "<style>p { }</style><p>Minutes</p>", false],
  ["words without HTML", "Minutes\r\nof May", "", false],
  ["a picture of a page", "", "<meta charset=utf-8><img src=x alt=cat>", true],
  ["with its address", "https://example.org/cat", "<img src=x>", true],
  ["files of a file manager", "/home/ann/shot.png\nnotes", "", true],
  ["a screenshot", "", "", true],
])("%s on the clipboard: is it the files that were copied?", (_what, text, html, isFiles) => {
  // The names matter, since one row has them in its text, the second without its extension. The
  // contents can be empty.
  const files = [new File([], "shot.png"), new File([], "notes.txt")]
  const clipboard = fakeClipboard({ "text/html": html, "text/plain": text }, files)
  expect(clipboardHasFiles(clipboard)).toBe(isFiles)
})

test("a page is read as it shows its text, if that is all of the text", () => {
  const table = "<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>"
  // Reads the plain text first and then lets htmlClipboardSpecs decide between that result and the
  // HTML. An empty outline means that the HTML was turned down and the plain text is used.
  const specs = (text: string, html: string) => {
    const clipboard = fakeClipboard({ "text/plain": text, "text/html": html })
    const found = readClipboardBlocks(clipboard)
    return outline(htmlClipboardSpecs(clipboard, found, editorSchema))
  }
  expect(specs("a\tb\nc\td", table)).toEqual(["table: a|b/c|d"])
  // Blanks instead of tabs between the cells make no difference to the comparison, but the
  // Markdown table in the next check does: there the text itself wins.
  expect(specs("a b\nc d", table)).toEqual(["table: a|b/c|d"])
  expect(specs("|a|b|\n|---|---|\n|c|d|", table)).toEqual([])
  const list = "<table><tr><td>a</td><td><ul><li>b</li><li>c</li></ul></td></tr></table>"
  // The bullets and tabs of the plain text have no counterpart in the words of the HTML and must
  // not count as a difference.
  expect(specs("a\t•\tb\n•\tc", list)).toEqual(["table: a|b\nc"])
  expect(specs("完全不同的文字", `<p>old ${link}</p>`)).toEqual([])
  // The Chinese words are in both, so the HTML is taken, although "text" isn't in it.
  expect(specs("完全不同 text", `<p>完全不同 ${link}</p>`)).toEqual([`完全不同 ${written}`])
  const code = "def a():\n    # b\n    __c__()"
  // Indents and double underscores must come through literally. Read as Markdown, the underscores
  // would make bold text.
  expect(specs(code, `<pre><code>${code}</code></pre>`)).toEqual([
    `code: ${code.replaceAll("\n", "⏎")}`,
  ])
  // Unlike the case above, a bare pre element around Markdown gives way to the plain text.
  expect(specs("# a\n- b", "<pre># a\n- b</pre>")).toEqual([])
  // The page shows two lines where the text has a blank. The structure comes from the HTML as long
  // as the words agree.
  expect(specs("a b", "<p>a</p><p>b</p>")).toEqual(["a", "b"])
  expect(specs("a b", "<div>a<br>b</div>")).toEqual(["a", "b"])
  // Empty paragraphs and line breaks at the end leave no empty blocks behind.
  expect(specs("a", "<p>a<br></p><p>&nbsp;</p><br>")).toEqual(["a"])
  expect(specs("a b", "<span>a b</span><div><br></div><br>")).toEqual(["a b"])
  // The plain text contains the alt text of a picture. That must not make the HTML look
  // incomplete, and the picture, which has no address, adds no block.
  expect(specs("a e Ann’s desk", `a ${link}<img alt="Ann’s desk">`)).toEqual([`a ${written}`])
})

// The long limit leaves room for the deep nesting and the growth measurement at the end.
test("hostile HTML is only text, and read in time", { timeout: 60_000 }, () => {
  const attacks = [
    "<script>alert(1)</script><img src=x onerror=alert(1)>",
    '<a href="javascript:alert(1)">a</a><a href=" java&#10;script:alert(1)">b</a>',
    '<a href="data:text/html,<script>alert(1)</script>">c</a>',
    '<svg onload=alert(1)><a xlink:href="javascript:alert(1)">d</a></svg>',
    '<mark data-color="red;background:url(javascript:1)">e</mark>',
  ]
  // Turned into one string, so that the search below covers link addresses as well as words.
  const content = JSON.stringify(read(`${attacks.join("")}<p>${link}</p>`))
  // Shows that the HTML was read at all. An empty result would pass the next check for the wrong
  // reason.
  expect(content).toContain("e.com")
  expect(content).not.toMatch(/alert|javascript/)

  // Browsers limit the nesting of elements to this depth.
  const deep = (tags: string) => `<${tags}>`.repeat(500 / tags.split(">").length) + link
  // The opening tags are never closed, which HTML parsers put up with. "div" is repeated 500
  // times, and "ul><li" 250 times, since it opens two elements at once.
  expect(read(deep("div"))).toEqual([written])
  // Five hundred nested bold elements must add up to a single bold mark.
  expect(read(deep("b"))).toEqual(["[**e**](https://e.com/)"])
  // Each item holds nothing but the next list, so 250 levels shrink to one block at the top.
  expect(read(deep("ul><li"))).toEqual([written])
  // The paragraph has two characters for each word. It must stay a single text node, or this
  // throws while the time is being measured.
  const readLong = (words: number) => {
    const long = parseClipboardHtml(`<p>${"a ".repeat(words)}</p>`, "")!
    expect(htmlFragmentToContent(long, editorSchema)).toHaveLength(1)
  }
  expect(growsTooFast(readLong, 2e6)).toBe(false)
})
