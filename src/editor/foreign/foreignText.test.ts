/*
 * Checks how pasted plain text is turned into inline content, blocks, links, tags, tables and
 * formulas. Most tests hold pairs of an input and its expected result and loop over them, with the
 * input as the failure message. Inline nodes and blocks are first folded into short strings, by
 * `runs` and then `outline`, which calls `runs` for the content of each block. Details that these
 * strings hide, such as the address of a link, are compared as whole objects. The last test runs
 * the readers on long repeated fragments to see how their time grows.
 */
import { beforeAll, expect, test } from "vitest"
import { loadBareAddresses } from "#exchange/markdown/bareAddresses.ts"
import { splitMath } from "#exchange/markdown/formulas.ts"
import { markdownToInline, parseCodeSpan } from "#exchange/markdown/markdownInlineReader.ts"
import { pastedMarkdownToBlocks } from "#exchange/markdown/pastedMarkdown.ts"
import {
  findLinks,
  parseMarkdownLink,
  parseTypedTag,
  parseWikiLinkSyntax,
} from "#exchange/markdown/textScanners.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { growsTooFast } from "../../../harness/growth.ts"
import { detectPastedTables } from "./foreignTables.ts"

// Vitest waits for a promise that this hook returns, so no test starts before the loading has
// ended.
beforeAll(loadBareAddresses)

/** Texts between bars, each with the first letters of its marks. Links by title are in brackets. */
const runs = (content: InlineContent): string =>
  content
    .map(node => {
      // The order of the letters counts: `{bi}` and `{ib}` are different results. A node without
      // marks gives an empty string, on which the braces below depend.
      const marks = node.marks?.map(({ type }) => type[0]).join("") ?? ""
      if (node.type === "text") return node.text + (marks && `{${marks}}`)
      // A line break is a node of its own, so it gets bars on both sides, as in `a|⏎|b`.
      if (node.type === "hardBreak") return "⏎"
      if (node.type === "blockRef") return `((${node.attrs.id}))`
      const { title, label, tag } = node.attrs
      // A missing `tag` means a link by title. `[[b|c]]` gives `[link b, c]`, `#中文` gives `[bare
      // 中文]`, and a bold link has `{b}` behind its bracket.
      return `[${tag ?? "link"} ${title}${label ? `, ${label}` : ""}]${marks && `{${marks}}`}`
    })
    .join("|")

// Half of the work is to leave signs alone: multiplication, prices, file patterns, paths and shell
// commands have to come out unchanged.
test("Markdown from anywhere is read, and nothing that only looks like it", () => {
  // In `**5*3** and 2*4, ==a *b== c*` the star between digits stays a character inside the bold
  // text. The later pair of stars would cross the end of the highlight, so both stay text and only
  // `a *b` is marked.
  const cases: readonly (readonly [string, string])[] = [
    ["**a** __b__ *c* ~~d~~ ==e==", "a{b}| |b{b}| |c{i}| |d{s}| |e{h}"],
    ["中文**粗：**中*斜*文", "中文|粗：{b}|中|斜{i}|文"],
    ["***a*** **b *c***", "a{bi}| |b {b}|c{bi}"],
    ["*a **b** c*", "a {i}|b{ib}| c{i}"],
    ["**a *b*** ***c** d*", "a {b}|b{bi}| |c{bi}| d{i}"],
    ["**5*3** and 2*4, ==a *b== c*", "5*3{b}| and 2*4, |a *b{h}| c*"],
    ["\\*a\\* \\`b\\`", "*a* `b`"],
    ["C:\\Users\\me, $\\alpha$", "C:\\Users\\me, $\\alpha$"],
    [
      "C:\\_a\\*.txt, \\\\pc\\b and **Ann Lee\\.ssh** \\*.doc 1\\. c\\_d",
      "C:\\_a\\*.txt, \\\\pc\\b and |Ann Lee\\.ssh{b}| *.doc 1. c_d",
    ],
    ["**C:\\_a**和**D:\\_b**, E:\\图片的**c**", "C:\\_a{b}|和|D:\\_b{b}|, E:\\图片的|c{b}"],
    ["**https://e.com**或**http://e.com**的", "https://e.com{bl}|或|http://e.com{bl}|的"],
    ["$x^*$, $\\{y^*\\}$ *z*", "$x^*$, $\\{y^*\\}$ |z{i}"],
    [
      "$X^{**}$, $\\{Y_{1**}\\}$, $\\text{``a''} \\\\$",
      "$X^{**}$, $\\{Y_{1**}\\}$, $\\text{``a''} \\\\$",
    ],
    [
      "**Let** \\(a_n\\), \\( x^* \\) and \\[ \\begin{matrix}a\\\\[2pt]b\\end{matrix} \\]",
      "Let{b}| $a_n$, $x^*$ and $$\\begin{matrix}a\\\\[2pt]b\\end{matrix}$$",
    ],
    [
      "see \\[1\\], \\[my\\_b\\]; \\(a, [b \\[c=d\\]](https://e.com)",
      "see [1], [my_b]; \\(a, |b [c=d]{l}",
    ],
    [
      "find . \\( -name a -o -name b \\) -exec rm {} \\; | sed 's/\\(a\\)/\\1/'",
      "find . \\( -name a -o -name b \\) -exec rm {} \\; | sed 's/\\(a\\)/\\1/'",
    ],
    ["\\d+\\.\\d+ a\\.(b) 3\\. c", "\\d+\\.\\d+ a\\.(b) 3. c"],
    ["**$A** and **$B**, set $x to `$y`", "$A{b}| and |$B{b}|, set $x to |$y{c}"],
    ["x ** 2 + y ** 2, a == b && c == d", "x ** 2 + y ** 2, a == b && c == d"],
    ["rm *.o *.a; my__long__name; a * b * c", "rm *.o *.a; my__long__name; a * b * c"],
    ["**a", "**a"],
    ["60*40*30 cm, 5米*3米*2米, 20~~25, 30~~35", "60*40*30 cm, 5米*3米*2米, 20~~25, 30~~35"],
    ["Autor*innen und Leser*innen, un*glaub*lich", "Autor*innen und Leser*innen, un|glaub{i}|lich"],
    ["Wie geht`s? Ich hab`s.", "Wie geht`s? Ich hab`s."],
    ["牛奶*2，鸡蛋*3, x*2 + y*3", "牛奶*2，鸡蛋*3, x*2 + y*3"],
    ["**3月15日**10点, 3月**16日**, ~~199~~99元", "3月15日{b}|10点, 3月|16日{b}|, |199{s}|99元"],
    ["99~~199~~元, ~~9~~, 2**10=1024, 2**16", "99|199{s}|元, |9{s}|, 2**10=1024, 2**16"],
    ["name*, phone*，**138***1234**, *size 60*40", "name*, phone*，|138***1234{b}|, *size 60*40"],
    ["`a*b*` ``c`d`` `e", "a*b*{c}| |c`d{c}| `e"],
    ["[a *b*](https://e.com/x_(y)) [c](<https://e.com/a b>)", "a {l}|b{li}| |c{l}"],
    [
      '[a](https://e.com "T") [b](https://e.com/(x) \'say "b"\') [c](https://e.com T)',
      "a{l}| |b{l}| [c](|https://e.com{l}| T)",
    ],
    ["[![CI](ci.svg)](https://e.com/ci) [![](a.svg)](b/c.md)", "CI{l}| |b/c.md{l}"],
    ["[a](javascript:alert(1)) ![b](pic.png)", "[a](javascript:alert(1)) ![b](pic.png)"],
    ["[a](b/c.md) [b](C) list[0](x) [备注](见附件)", "a{l}| |b{l}| list[0](x) [备注](见附件)"],
    ["https://e.com/?a=b==&c=d==&__e=f__", "https://e.com/?a=b==&c=d==&__e=f__{l}"],
    [
      "[[a]] [[b|c]] **[[d\\|e]]** [[f|]] [[ ]]",
      "[link a]| |[link b, c]| |[link d|e]{b}| [[f|]] [[ ]]",
    ],
    ["#中文 #[[a b]] c#d #a/b/", "[bare 中文]| |[explicit a b]| c#d |[bare a/b]|/"],
    ["((deadbeef)) ((deadbee))", "((deadbeef))| ((deadbee))"],
  ]
  for (const [text, expected] of cases) {
    // Tags are switched on because some cases expect tag nodes, such as the one with `#中文`.
    expect(runs(markdownToInline(text, [], { tags: true })), text).toBe(expected)
  }
  expect(markdownToInline("[a](www.e.com)")).toEqual([
    { type: "text", text: "a", marks: [{ type: "link", attrs: { href: "http://www.e.com" } }] },
  ])
  // A single backtick doesn't close a span opened by two. One blank at each end is dropped from
  // the text, but `length` counts the whole source: 2 + 1 + 2 + 1 + 2 = 8.
  expect(parseCodeSpan("`` a` `` b")).toEqual({ text: "a`", length: 8 })
})

/**
 * Writes the tree of blocks as flat lines, parents before their children, with one hyphen for each
 * level of nesting.
 */
const outline = (specs: readonly BlockSpec[], level = 0): string[] =>
  specs.flatMap(({ kind, content, props, children }) => {
    // The text of the cells already shows in the content of a table, so only its other settings,
    // such as `align`, are printed.
    const { cells: _, ...settings } = props ?? {}
    const more = Object.keys(settings).length ? ` ${JSON.stringify(settings)}` : ""
    // A block without a kind counts as text. The blank after the colon stays even without content,
    // so a divider is expected as `divider: ` with a blank at its end.
    const line = `${"-".repeat(level)}${kind ?? "text"}: ${runs(content)}${more}`
    return [line, ...outline(children ?? [], level + 1)]
  })

// Unless bullets are asked for, an item with a bullet becomes plain text and keeps its inner items
// as children, while numbered items keep their kind.
test("lines become blocks", () => {
  // Nothing typed may get lost. In the table with two columns, the third cell `z` of a row is
  // joined to the second as `2 | z`. After a fence, `js` names a language, but `select a` becomes
  // the first line of the code. The minus before `50 Strom` stays, while the hyphen before `Rest`
  // is removed as a list mark.
  const cases: readonly (readonly [string, readonly string[]])[] = [
    ["- a\n  - b\nc", ["text: a", "-text: b", "text: c"]],
    ["a\n$$\nb^* \\\\\nc^*\n$$\nd", ["text: a", "text: $$b^* \\\\ c^*$$", "text: d"]],
    [
      "so\n\\[\na_n = b^* \\\\\n\\]\n- $$\\frac{a}\n{b}$$\nc",
      ["text: so", "text: $$a_n = b^* \\\\$$", "text: $$\\frac{a} {b}$$", "text: c"],
    ],
    ["1. a\n   $$\n   b\n   $$\n2. c", ["numbered: a|⏎|$$b$$", "numbered: c"]],
    // An earlier version of the application wrote lists like this.
    ["1. a\n  - b\n    1. c\n2. d", ["numbered: a", "-text: b", "--numbered: c", "numbered: d"]],
    ["since\n1998. It is\n12) a", ["text: since", "text: 1998. It is", "text: 12) a"]],
    ["• a\n   ◦ b\n     c\n•\td", ["text: a", "-text: b|⏎|c", "text: d"]],
    ["- a\n\t- b\n\t  c\r\n* d", ["text: a", "-text: b|⏎|c", "text: d"]],
    [
      "1. a\n2) b\n- [ ] c\n- [x] d\n【x】 e\n- [] f",
      ["numbered: a", "numbered: b", "todo: c", "done: d", "done: e", "todo: f"],
    ],
    [
      "# a\n##### b\n####### c\n#d\n- ## e",
      ["h1: a", "h4: b", "text: ####### c", "text: #d", "h2: e"],
    ],
    [
      "> [!warning] a\n> [!NOTE] b\n> [!foo] c\n》d",
      ['callout: a {"callout":"warning"}', "callout: b", "quote: [!foo] c", "quote: d"],
    ],
    ["---\n***\n* * *\n--", ["divider: ", "divider: ", "divider: ", "text: --"]],
    [
      "1. a\n   |b|c|\n   |--|:-:|\n   |d|e|\n\n   f\n   ```\n   g\n   ```\n   h\n2. i\n\nj | k\n- | l",
      [
        "numbered: a",
        '-table: b|⏎|c|⏎|d|⏎|e {"align":[null,"center"]}',
        "-text: f",
        '-code: g {"lang":"text"}',
        "-text: h",
        "numbered: i",
        "text: j | k",
        "text: | l",
      ],
    ],
    [
      "    - ```ts\n        a\n          b\n      ```\nc",
      ['code:   a\n    b {"lang":"typescript"}', "text: c"],
    ],
    [
      "- a\n\t```py\n\tb:\n\t\tc\n\t```\n-\t```\n\td\n\t\te",
      ["text: a", '-code: b:\n\tc {"lang":"python"}', 'code: d\n\te {"lang":"text"}'],
    ],
    [
      '```select a\nfrom b\n```\n```js title="c"\nd',
      ['code: select a\nfrom b {"lang":"text"}', 'code: d {"lang":"javascript"}'],
    ],
    ["```plain text\na", ['code: a {"lang":"text"}']],
    [
      "- a\n  ~~~\n  *b*\n  ~~~\n```\nc",
      ["text: a", '-code: *b* {"lang":"text"}', 'code: c {"lang":"text"}'],
    ],
    [
      "|a|b|\n|:---:|--:|\n|`x\\|y`|1<br/>2|z\n\n|c|\nd|e\n---",
      [
        'table: a|⏎|b|⏎|x|y{c}|⏎|1|⏎|2 | z {"align":["center","right"]}',
        "text: |c|",
        "text: d|e",
        "divider: ",
      ],
    ],
    [
      "https://e.com/a.PNG?b\n![c](https://e.com/d.png)",
      ['image:  {"src":"https://e.com/a.PNG?b"}', 'image: c {"src":"https://e.com/d.png"}'],
    ],
    [
      `![](assets/${"0a".repeat(32)})\n![a](assets/b)`,
      [`image:  {"assetId":"${"0a".repeat(32)}"}`, "text: ![a](assets/b)"],
    ],
    ["{{embed [[a]]}}\n{{embed a}}", ["embed: [link a]", "text: {{embed a}}"]],
    ["+ 200 Lohn\n- 50 Strom\n- Rest", ["text: + 200 Lohn", "text: - 50 Strom", "text: Rest"]],
  ]
  for (const [text, expected] of cases)
    expect(outline(pastedMarkdownToBlocks(text)), text).toEqual(expected)
  // With `bullets` the same kind of item is a `bullet` block instead of plain text. Numbered items
  // don't change.
  expect(outline(pastedMarkdownToBlocks("- a\n1. b", { bullets: true }))).toEqual([
    "bullet: a",
    "numbered: b",
  ])
})

test("addresses are found where they begin and end", () => {
  const cases: readonly (readonly [string, readonly string[]])[] = [
    ["(see https://e.com/a_(b)), https://e.com/c.", ["https://e.com/a_(b)", "https://e.com/c"]],
    ["看https://e.com/中文。好 http://e.com）", ["https://e.com/中文", "http://e.com"]],
    [
      "(See https://e.com/a.) 'https://e.com/b' https://e.com/c…",
      ["a", "b", "c"].map(page => `https://e.com/${page}`),
    ],
    ["访问https://e.com就可以了 https://例子.com", ["https://e.com", "https://例子.com"]],
    ["We left.It rained on Mr.Li, M.Sc. and a@E.Com", ["mailto:a@E.Com"]],
    ["访问example.com，写信给我a@e.com吧", ["http://example.com", "mailto:a@e.com"]],
    ["去e.com或f.com/中a@b.c买", ["http://e.com", "http://f.com/中a@b.c买"]],
    ["mailto:a@e.com或b@e.com", ["mailto:a@e.com或b@e.com"]],
    [
      "邮箱：a.b@e.com 2.Email：c@e.com 📧d@e.com",
      ["a.b", "c", "d"].map(name => `mailto:${name}@e.com`),
    ],
    ["дом2.рф иван1@e.com", ["http://дом2.рф", "mailto:иван1@e.com"]],
    ["note: x Title:www.e.com 1.2.3.4/a README.md 笔记.md a.md#b", []],
    ["install.sh main.rs a.rs#L1 window.open, user.name event.id ASP.NET arr.at(0)", []],
    [
      "www.e.sh e.sh/a e.co.id a@e.name",
      ["http://www.e.sh", "http://e.sh/a", "http://e.co.id", "mailto:a@e.name"],
    ],
    [
      "mailto:a@e.com tel:123 obsidian://open?x=1",
      ["mailto:a@e.com", "tel:123", "obsidian://open?x=1"],
    ],
    ["javascript://%0aalert(1) data:text/html,x vbscript://x", []],
  ]
  for (const [text, expected] of cases) {
    expect(
      findLinks(text).map(({ href }) => href),
      text,
    ).toEqual(expected)
  }
  // Positions count UTF-16 units, as string indexes do, and `end` is exclusive. The emoji takes
  // two and the Chinese character one, so the address goes from 3 to 10.
  expect(findLinks("😀看e.com/a")).toEqual([{ start: 3, end: 10, href: "http://e.com/a" }])
})

test("the syntax of links and tags", () => {
  // The text keeps its backslashes, while the address comes without them and without angle
  // brackets. `length` covers the source up to the closing bracket, here 13 and 9. A blank outside
  // angle brackets, a missing end or an empty text gives null.
  expect([
    parseMarkdownLink("[a\\]b](<c d>) e"),
    parseMarkdownLink("[a](b\\)c)"),
    parseMarkdownLink("[a](b c)"),
    parseMarkdownLink("[a](b"),
    parseMarkdownLink("[](b)"),
  ]).toEqual([
    { text: "a\\]b", href: "c d", length: 13 },
    { text: "a", href: "b)c", length: 9 },
    null,
    null,
    null,
  ])
  // The title is trimmed, but the label keeps its blanks. A bracket inside the title or a title of
  // 100,000 characters gives null.
  expect([
    parseWikiLinkSyntax("[[ a | b ]]c"),
    parseWikiLinkSyntax("[[a[b]]"),
    parseWikiLinkSyntax(`[[${"a".repeat(1e5)}]]`),
  ]).toEqual([{ title: "a", label: " b ", length: 11 }, null, null])
  // A slash at the end isn't part of a tag, so `#a/b/` has length 4. With `x` as the second
  // argument the bare form is refused, while the form in brackets is still read.
  expect([
    parseTypedTag("#a/b/"),
    parseTypedTag("#a，b"),
    parseTypedTag("#a", "x"),
    parseTypedTag("#[[a]]", "x"),
    parseTypedTag("#[[a|b]]"),
    parseTypedTag("#/a"),
  ]).toEqual([
    { title: "a/b", bare: true, length: 4 },
    { title: "a", bare: true, length: 2 },
    null,
    { title: "a", bare: false, length: 6 },
    null,
    null,
  ])
})

test("rows of cells are told from indented text", () => {
  // A result lists the texts and tables in their order, or is null without a table. A tab at the
  // start of a line means an empty first cell only beside rows that have cells: `\tc` after `a\tb`
  // becomes an empty cell and `c`, but two lines that are merely indented are no table.
  const cases: readonly (readonly [string, unknown])[] = [
    [
      "a\tb\nc\td",
      [
        {
          rows: [
            ["a", "b"],
            ["c", "d"],
          ],
          total: 2,
        },
      ],
    ],
    [
      "x\r\na\tb\r\n\tc\r\n\r\ny",
      [
        "x",
        {
          rows: [
            ["a", "b"],
            ["", "c"],
          ],
          total: 2,
        },
        "\ny",
      ],
    ],
    ["a\tb", null],
    ["\ta\n\tb", null],
    ["a\tb\nc\td\n```", null],
    ["•\ta\no\tb\n1.\tc\n十一、\td\niv.\te", null],
  ]
  for (const [text, expected] of cases) expect(detectPastedTables(text), text).toEqual(expected)
  // Some cells look like the marks of list items.
  expect(detectPastedTables("No.\ta\n-\tb\n3\tc")).toMatchObject([{ total: 3 }])
  // A word with a full stop, such as `Mon.`, isn't taken for the mark of a list item.
  expect(detectPastedTables("Mon.\t8:00\nTue.\t9:00")).toMatchObject([{ total: 2 }])
  const [table] = detectPastedTables("a\tb\tc\n".repeat(3000))!
  // `total` counts the rows of the source, even those that aren't kept. With three columns, 666
  // rows are 1998 cells.
  expect(table).toMatchObject({ total: 3000, rows: { length: 666 } })
})

test("formulas, but no prices", () => {
  // Texts are unwrapped to plain strings, so that they stand out from the objects of formulas in
  // the expected lists.
  const formulas = (text: string) =>
    splitMath(text).map(piece => ("text" in piece ? piece.text : piece))
  // Each of these has to stay one undivided piece, although it has two dollar signs or more.
  // Blanks inside the signs, a digit behind them, a backslash before them or a line end between
  // single ones rule out a formula.
  for (const text of ["$5 and $6", "$ x$", "$x$2", "\\$y$", "$a\nb$", "$$ $$"]) {
    expect(formulas(text)).toEqual([text])
  }
  expect(formulas("a $x$ b")).toEqual(["a ", { tex: "x", display: false, rawLength: 3 }, " b"])
  // `tex` comes without the line ends around it, but `rawLength` counts them and the dollar signs:
  // 2 + 1 + 1 + 1 + 2 = 7.
  expect(formulas("$$\nx\n$$")).toEqual([{ tex: "x", display: true, rawLength: 7 }])
})

// Many openings without an end are the hard case, since a reader that searches the rest of the
// text from each of them needs quadratic time.
test("no text takes long to read", { timeout: 60_000 }, () => {
  // The list is split at bars, so fragments that contain a bar are added afterwards. Line ends and
  // tabs are written with a backslash and replaced last. No fragment may be empty, since `repeat`
  // would then get an infinite count and throw.
  const units =
    "[|[[|[a](|[a](<|`|a`|*a |**a|__a|==a|(|((|#[[|\\[|http://a.b/(|a.b |a@|:|![a](|~~~`|$$|$a|<br>|- a\\n  b\\n|- $$\\n|\\\\(|- \\\\[\\n|\\t\\n|a\\tb\\n|[a](b)|x"
      .split("|")
      .concat("|", "|\n|-|\n", " ")
      .map(unit => unit.replaceAll("\\n", "\n").replaceAll("\\t", "\t"))
  const read = (unit: string) => (length: number) => {
    // `repeat` drops the fraction of its count, so the text can be shorter than `length` by less
    // than one fragment: 8 characters for a length of 100 are repeated 12 times and give 96.
    const text = unit.repeat(length / unit.length)
    pastedMarkdownToBlocks(text, { tags: true })
    detectPastedTables(text)
    splitMath(text)
  }
  // Comparing with an empty list, instead of checking one fragment at a time, makes a failure name
  // all the slow fragments at once.
  expect(units.filter(unit => growsTooFast(read(unit), 300_000))).toEqual([])
})
