import type { Language } from "#model/i18n/languages.ts"
import { type Texts, textIn } from "../texts.ts"
import { maxNameLength, maxPasswordLength, type SignInProblem } from "./accounts.ts"
import { signInScript } from "./signInScript.ts"

const texts = {
  beta: ["测试版", "測試版", "Beta"],
  title: ["登录或注册", "登入或註冊", "Sign in or sign up"],
  hint: [
    "第一次来？填一个新名字和密码，就能创建账号。",
    "第一次來？填一個新名字和密碼，就能建立帳號。",
    "New here? Choose a name and a password to create an account.",
  ],
  name: ["名字", "名字", "Name"],
  password: ["密码", "密碼", "Password"],
  submit: ["登录", "登入", "Sign in"],
  new_title: ["创建新账号？", "要建立新帳號嗎？", "Create a new account?"],
  new_hint: [
    "还没有叫“{name}”的账号。如果你已有账号，请返回检查名字。",
    "還沒有叫「{name}」的帳號。如果你已經有帳號，請返回檢查名字。",
    "There is no account named “{name}” yet. If you have one already, go back and check the name.",
  ],
  create: ["创建账号", "建立帳號", "Create account"],
  back: ["返回", "返回", "Back"],
  missing: [
    "请填写名字和密码。",
    "請填寫名字和密碼。",
    "Please fill in both the name and the password.",
  ],
  too_long: [
    `名字最多 ${maxNameLength} 个字，密码最多 ${maxPasswordLength} 个字。`,
    `名字最多 ${maxNameLength} 個字，密碼最多 ${maxPasswordLength} 個字。`,
    `A name has at most ${maxNameLength} characters, a password at most ${maxPasswordLength}.`,
  ],
  wrong_password: [
    "密码不对。如果你是第一次来，这个名字已经有人用了，请换一个。",
    "密碼不對。如果你是第一次來，這個名字已經有人用了，請換一個。",
    "Wrong password. If you are new here, this name is taken: choose another one.",
  ],
  not_created: [
    "账号没有创建成功。请重新填写名字和密码。",
    "帳號沒有建立成功。請重新填寫名字和密碼。",
    "The account was not created. Please fill in the name and the password again.",
  ],
  busy: [
    "这个名字正在被反复尝试登录。请等一分钟再试。",
    "這個名字正在被反覆嘗試登入。請等一分鐘再試。",
    "There are too many attempts for this name right now. Please wait a minute.",
  ],
} as const satisfies Record<string, Texts>

const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)

/** The application's own letters, which it fetches anyway. If they come late, the form stays as it is. */
const fontFace = (firstFiles: readonly string[]): string => {
  const font = firstFiles.find(path => path.endsWith(".woff2"))
  return font
    ? `@font-face{font-family:"Geist Variable";font-weight:100 900;font-display:optional;src:url("${font}") format("woff2");unicode-range:U+0000-00FF,U+2000-206F}`
    : ""
}

// The default theme's values; the application itself is not loaded yet.
const style = `
:root{color-scheme:light dark;--sheet:#fff;--desk:#f2f2f3;--text:oklch(14.5% 0 0);--quiet:oklch(52% .006 270);
--edge:oklch(70% 0 0);--ring:oklch(62% .02 260);--ink:oklch(20.5% 0 0);--on-ink:oklch(98.5% 0 0);--danger:#dc2626;--outline:oklch(0% 0 0/.06);--hairline:oklch(92.2% 0 0)}
@media (prefers-color-scheme:dark){:root{--sheet:#18181b;--desk:#0c0c0e;--text:#f4f4f5;--quiet:#a1a1aa;
--edge:oklch(50% 0 0);--ink:oklch(92.2% 0 0);--on-ink:oklch(20.5% 0 0);--danger:#f87171;--outline:#ffffff14;--hairline:#ffffff14}}
*{box-sizing:border-box}
body{margin:0;min-height:100dvh;display:grid;place-items:center;padding:20px;background:var(--desk);color:var(--text);
font:400 14px/20px "Geist Variable","PingFang SC","Hiragino Sans GB","Microsoft YaHei","Noto Sans CJK SC",system-ui,sans-serif;-webkit-font-smoothing:antialiased}
main{width:100%;max-width:420px;padding:34px;background:var(--sheet);border-radius:12px;box-shadow:0 0 0 1px var(--outline)}
header{display:flex;align-items:center;gap:10px;font-size:16px;line-height:24px;font-weight:600;letter-spacing:-.025em}
header svg{fill:var(--ink);stroke:var(--on-ink);stroke-width:2.1;stroke-linecap:round}
small{padding:0 6px;border-radius:99px;box-shadow:inset 0 0 0 1px var(--hairline);color:var(--quiet);font-size:11px;line-height:16px;font-weight:400;letter-spacing:0}
h1{margin:26px 0 6px;font-size:22px;line-height:32px;font-weight:620}
h1:lang(en){letter-spacing:-.015em}
p{margin:0;color:var(--quiet);text-wrap:pretty}
label{display:block;margin-top:20px;font-weight:500}
label+label{margin-top:14px}
input{display:block;width:100%;height:40px;margin-top:6px;padding:0 12px;border:1px solid var(--edge);border-radius:8px;background:transparent;color:inherit;font:inherit;font-size:16px}
input:focus-visible,button:focus-visible{outline:2px solid var(--ring);outline-offset:2px}
button{width:100%;height:40px;margin-top:26px;border:0;border-radius:8px;background:var(--ink);color:var(--on-ink);font:inherit;font-weight:500}
button:hover{opacity:.9}
[aria-busy] button{opacity:.6}
form a{display:grid;place-items:center;height:40px;margin-top:8px;border-radius:8px;color:var(--quiet);font-weight:500;text-decoration:none}
form a:hover{color:var(--text)}form a:focus-visible{outline:2px solid var(--ring);outline-offset:2px}
.problem{margin-top:20px;color:var(--danger)}
@media (max-width:767px){body{padding:0;place-items:start stretch;background:var(--sheet)}main{max-width:none;padding:34px 20px;box-shadow:none}button,input,form a{height:44px}}
`

/** `busy`: too many attempts wait already. `not_created`: the name or the time to confirm it has gone. */
export type LoginProblem = SignInProblem | "busy" | "not_created"

export interface LoginForm {
  readonly language: Language
  /** Where to go afterwards. */
  readonly redirect: string
  readonly name?: string
  readonly problem?: LoginProblem
  /** What the browser can fetch while the user types. */
  readonly firstFiles: readonly string[]
}

const textsIn =
  (language: Language) =>
  (key: keyof typeof texts): string =>
    textIn(language)(texts[key])

const page = (
  { language, redirect, firstFiles }: LoginForm,
  title: string,
  hint: string,
  content: string,
): string =>
  `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>${escapeHtml(title)} · morvi-os</title>
<link rel="icon" href="/app/favicon.svg" type="image/svg+xml">
<style>${fontFace(firstFiles)}${style}</style>
${firstFiles.map(path => `<link rel="prefetch" crossorigin href="${escapeHtml(path)}">`).join("\n")}
${signInScript(redirect)}
</head>
<body>
<main>
<header><svg width="34" height="34" viewBox="0 0 24 24" aria-hidden="true"><rect width="24" height="24" rx="7" stroke="none"/><path fill="none" d="M6.6 16.4v-5.6a2.7 2.7 0 0 1 5.4 0v5.6m0-5.6a2.7 2.7 0 0 1 5.4 0v5.6"/></svg><span lang="en">morvi-os</span><small>${textsIn(language)("beta")}</small></header>
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(hint)}</p>
<form method="post" action="/api/auth/login">
${content}
</form>
</main>
</body>
</html>
`

const hidden = (name: string, value: string): string =>
  `<input type="hidden" name="${name}" value="${escapeHtml(value)}">`

/** The sign-in page: a plain form that needs no script. */
export const loginPage = (form: LoginForm): string => {
  const { language, redirect, name = "", problem } = form
  const textOf = textsIn(language)
  const text = (key: keyof typeof texts) => escapeHtml(textOf(key))
  const described = problem ? ' aria-invalid="true" aria-describedby="problem"' : ""
  const focus = (field: "name" | "password") =>
    (problem === "wrong_password") === (field === "password") ? " autofocus" : ""
  return page(
    form,
    textOf("title"),
    textOf("hint"),
    `${problem ? `<p class="problem" id="problem" role="alert">${text(problem)}</p>` : ""}
${hidden("redirect", redirect)}
<label>${text("name")}<input name="name" value="${escapeHtml(name)}" required maxlength="${maxNameLength}" autocomplete="username" autocapitalize="none" autocorrect="off" spellcheck="false"${focus("name")}${described}></label>
<label>${text("password")}<input name="password" type="password" required maxlength="${maxPasswordLength}" autocomplete="current-password"${focus("password")}${described}></label>
<button>${text("submit")}</button>`,
  )
}

/** Asks before a name that may just be mistyped becomes an account. */
export const newAccountPage = (form: LoginForm & { readonly ticket: string }): string => {
  const { language, redirect, name = "", ticket } = form
  const textOf = textsIn(language)
  const back = `/api/auth/login?${new URLSearchParams({ redirect, name })}`
  return page(
    form,
    textOf("new_title"),
    textOf("new_hint").replace("{name}", () => name.trim()),
    `${hidden("redirect", redirect)}${hidden("name", name)}${hidden("ticket", ticket)}
<button autofocus>${escapeHtml(textOf("create"))}</button>
<a href="${escapeHtml(back)}">${escapeHtml(textOf("back"))}</a>`,
  )
}
