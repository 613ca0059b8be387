import { maxNameLength, signInPath } from "#exchange/serverTerms.ts"
import { type Language, supportedLanguages } from "#model/i18n/languages.ts"
import { escapeHtml } from "#shared/lib/escapeHtml.ts"
import { type Texts, textIn } from "./accountLanguage.ts"
import { maxPasswordLength, minPasswordLength, type SignInProblem } from "./accounts.ts"

const texts = {
  beta: ["测试版", "測試版", "Beta"],
  title: ["登录或注册", "登入或註冊", "Sign in or sign up"],
  hint: [
    `第一次来？填一个新名字和至少 ${minPasswordLength} 位的密码，就能创建账号。`,
    `第一次來？填一個新名字和至少 ${minPasswordLength} 位的密碼，就能建立帳號。`,
    `New here? Choose a name, and a password of at least ${minPasswordLength} characters, to create an account.`,
  ],
  closed_title: ["登录", "登入", "Sign in"],
  closed_hint: [
    "还没有账号？请向这台服务器的管理者要一个。",
    "還沒有帳號？請向這台伺服器的管理者要一個。",
    "No account yet? Whoever runs this server can give you one.",
  ],
  name: ["名字", "名字", "Name"],
  password: ["密码", "密碼", "Password"],
  again: ["（再输入一次）", "（再輸入一次）", " (type it again)"],
  show_password: ["显示密码", "顯示密碼", "Show password"],
  submit: ["登录", "登入", "Sign in"],
  new_title: ["创建新账号？", "要建立新帳號嗎？", "Create a new account?"],
  new_hint: [
    "还没有叫“{name}”的账号。如果你已有账号，请返回检查名字。",
    "還沒有叫「{name}」的帳號。如果你已經有帳號，請返回檢查名字。",
    "There is no account named “{name}” yet. If you have one already, go back and check the name.",
  ],
  device_notes: [
    "服务器丢失过数据吗？创建账号后，可以把这台设备上的笔记放进去。",
    "伺服器遺失過資料嗎？建立帳號後，可以把這台裝置上的筆記放進去。",
    "Has the server lost its data? Create the account anew, and the notes on this device can go into it.",
  ],
  create: ["创建账号", "建立帳號", "Create account"],
  back: ["返回", "返回", "Back"],
  missing: [
    "请填写名字和密码。",
    "請填寫名字和密碼。",
    "Please fill in both the name and the password.",
  ],
  too_long: [
    `名字最多 ${maxNameLength} 个字，密码最多 ${maxPasswordLength} 位。`,
    `名字最多 ${maxNameLength} 個字，密碼最多 ${maxPasswordLength} 位。`,
    `A name has at most ${maxNameLength} characters, a password at most ${maxPasswordLength}.`,
  ],
  too_short: [
    `还没有叫“{name}”的账号。要创建它，密码至少要有 ${minPasswordLength} 位。`,
    `還沒有叫「{name}」的帳號。要建立它，密碼至少要有 ${minPasswordLength} 位。`,
    `There is no account named “{name}” yet. To create it, choose a password of at least ${minPasswordLength} characters.`,
  ],
  wrong_password: [
    "密码不对。如果你是第一次来，这个名字已经有人用了，请换一个。",
    "密碼不對。如果你是第一次來，這個名字已經有人用了，請換一個。",
    "Wrong password. If you are new here, this name is taken: choose another one.",
  ],
  only_wrong: ["密码不对。", "密碼不對。", "Wrong password."],
  closed: [
    "这里没有叫“{name}”的账号，新账号只能由这台服务器的管理者创建，请与其联系。这台设备上的笔记会保留。",
    "這裡沒有叫「{name}」的帳號，新帳號只能由這台伺服器的管理者建立，請與其聯絡。這台裝置上的筆記會保留。",
    "There is no account named “{name}”. Only whoever runs this server can make a new one: please ask there. The notes on this device stay.",
  ],
  not_created: [
    "账号没有创建成功。请重新填写名字和密码。",
    "帳號沒有建立成功。請重新填寫名字和密碼。",
    "The account was not created. Please fill in the name and the password again.",
  ],
  other_password: [
    "两次输入的密码不一样。",
    "兩次輸入的密碼不一樣。",
    "This isn’t the password that you typed before.",
  ],
  fault: [
    "服务器现在无法登录，可能是磁盘满了。请稍后再试。",
    "伺服器現在無法登入，可能是磁碟滿了。請稍後再試。",
    "The server can’t sign you in right now. Its disk may be full. Please try again later.",
  ],
  busy: [
    "这个名字正在被反复尝试登录。请等一分钟再试。",
    "這個名字正在被反覆嘗試登入。請等一分鐘再試。",
    "There are too many attempts for this name right now. Please wait a minute.",
  ],
} as const satisfies Record<string, Texts>

/**
 * `busy`: too many attempts are waiting. `not_created`: the name was taken before the user confirmed it,
 * or the confirmation came too late. `other_password`: it was confirmed with another password.
 */
export type LoginProblem = SignInProblem | "busy" | "not_created" | "other_password" | "fault"

export interface LoginForm {
  readonly language: Language
  /** The page to open after the sign-in. */
  readonly redirect: string
  readonly name?: string
  readonly problem?: LoginProblem
  /** Whether the server takes no new names. */
  readonly isClosed: boolean
  /** The application's index page, into which the form is put. */
  readonly appPage: string
}

/** The address of the sign-in page, below that of the application, so that its service worker handles it. */
export const signInAddress = ({
  redirect,
  name = "",
  language,
}: Pick<LoginForm, "redirect" | "name" | "language">): string =>
  `${signInPath}?${new URLSearchParams({ redirect, language, ...(name && { name }) })}`

const textsIn =
  (language: Language) =>
  (key: keyof typeof texts): string =>
    textIn(language)(texts[key])

/**
 * The languages by their own names, for whoever can't read the page. Each sends the form, and the answer
 * is the same page in that language.
 */
const languageButtons = (current: Language): string =>
  supportedLanguages
    .map(
      ({ code, name }) =>
        `<button name="show" value="${code}" lang="${code}" formnovalidate${code === current ? ' aria-current="true"' : ""} class="rounded-sm px-2 leading-7 transition-colors hover:text-foreground aria-[current]:text-foreground touch:min-h-11">${name}</button>`,
    )
    .join("\n")

/**
 * Puts the form into the application's index page. The application then loads and opens the device's
 * database while somebody types. The form works without scripts.
 */
const page = (
  { language, appPage }: LoginForm,
  title: string,
  hint: string,
  content: string,
  titleAttributes = "",
): string => {
  const signIn = `<div id="sign-in" lang="${language}" class="flex min-h-dvh p-5 max-md:p-0 [&~*]:hidden">
<main class="sheet m-auto w-full max-w-105 p-8.5 max-md:m-0 max-md:max-w-none max-md:px-5">
<header class="flex items-center gap-2.5">
<img src="/app/logo.png" alt="" width="34" height="34" class="dark:invert">
<span lang="en" class="text-base/6 font-semibold tracking-tight">morvi-os</span>
<span class="rounded-full px-1.5 text-[11px] leading-4 text-muted-foreground inset-ring inset-ring-border">${textsIn(language)("beta")}</span>
</header>
<h1 class="mt-6.5 heading-2 text-balance outline-none"${titleAttributes}>${escapeHtml(title)}</h1>
<p class="mt-1.5 text-pretty text-muted-foreground">${escapeHtml(hint)}</p>
<form method="post" action="/api/auth/login" class="group grid">
${content}
<div class="mt-5 flex flex-wrap justify-center gap-x-1 text-xs text-muted-foreground">
${languageButtons(language)}
</div>
</form>
</main>
</div>`
  return appPage
    .replace(/(?<=<title>)[^<]*/, () => `${escapeHtml(title)} · morvi-os`)
    .replace("<body>", body => `${body}\n${signIn}`)
}

const buttonLook =
  "grid h-10 place-items-center rounded-md font-medium transition-colors touch:min-h-11"

const button = (text: string): string =>
  `<button class="${buttonLook} mt-6.5 bg-primary text-primary-foreground hover:bg-primary/88 active:bg-primary/80 group-aria-busy:opacity-45">${escapeHtml(text)}</button>`

const field = (label: string, attributes: string, addition = ""): string =>
  `<label class="mt-5 grid gap-1.5 font-medium"><span>${escapeHtml(label)}${addition}</span><input class="field h-10 font-normal [&::-ms-reveal]:hidden [&[data-password]]:pr-10" required ${attributes}></label>`

const eye =
  '<path d="M2 12.3a1 1 0 0 1 0-.7 10.8 10.8 0 0 1 20 0 1 1 0 0 1 0 .7 10.8 10.8 0 0 1-20 0"/><circle cx="12" cy="12" r="3"/>'

/** Stands at the end of the password field. The application's script shows it and makes it work. */
const revealButton = (label: string): string =>
  `<button type="button" data-reveal aria-pressed="false" aria-label="${escapeHtml(label)}" title="${escapeHtml(label)}" hidden class="group/reveal absolute right-0 bottom-0 grid size-10 place-items-center rounded-md text-muted-foreground transition-colors hover:text-foreground">
<svg aria-hidden="true" width="16" height="16" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${eye}<path d="m3 3 18 18" class="group-aria-pressed/reveal:hidden"/></svg>
</button>`

const passwordField = (language: Language, attributes: string, addition?: string): string => {
  const textOf = textsIn(language)
  return `<div class="relative">
${field(textOf("password"), `type="password" data-password ${attributes}`, addition)}
${revealButton(textOf("show_password"))}
</div>`
}

const problemText = ({ language, name = "", problem, isClosed }: LoginForm): string => {
  if (!problem) return ""
  const key = problem === "wrong_password" && isClosed ? "only_wrong" : problem
  const text = textsIn(language)(key).replace("{name}", () => name.trim())
  return `<p id="problem" role="alert" class="mt-5 text-destructive">${escapeHtml(text)}</p>`
}

const describedByProblem = ' aria-invalid="true" aria-describedby="problem"'

type FieldName = "name" | "password"

/** The fields that are to be filled in anew. */
const wrongFields: Readonly<Partial<Record<LoginProblem, readonly FieldName[]>>> = {
  missing: ["name", "password"],
  too_long: ["name", "password"],
  too_short: ["password"],
  wrong_password: ["password"],
  closed: ["name"],
  not_created: ["name", "password"],
}

const hidden = (name: string, value: string): string =>
  `<input type="hidden" name="${name}" value="${escapeHtml(value)}">`

export const loginPage = (form: LoginForm): string => {
  const { language, redirect, name = "", problem, isClosed } = form
  const textOf = textsIn(language)
  const wrong = (problem && wrongFields[problem]) ?? []
  const state = (field: FieldName) =>
    (wrong.includes(field) ? describedByProblem : "") +
    (field === (wrong[0] ?? "name") ? " autofocus" : "")
  return page(
    form,
    textOf(isClosed ? "closed_title" : "title"),
    textOf(isClosed ? "closed_hint" : "hint"),
    `${problemText(form)}
${hidden("redirect", redirect)}${hidden("language", language)}
${field(textOf("name"), `name="name" value="${escapeHtml(name)}" maxlength="${maxNameLength}" autocomplete="username" autocapitalize="none" autocorrect="off" spellcheck="false"${state("name")}`)}
${passwordField(language, `name="password" maxlength="${maxPasswordLength}" autocomplete="current-password"${state("password")}`)}
${button(textOf("submit"))}`,
  )
}

/**
 * Asks whether to create an account, since the name could be mistyped. The password isn't sent back, so it
 * is typed again, unless the application's script has sent the form: then it shows what was typed. It also
 * shows whether the device has notes of that name. The question gets the focus and not the button, so that
 * pressing Enter twice doesn't confirm it unread.
 */
export const newAccountPage = (form: LoginForm & { readonly ticket: string }): string => {
  const { language, redirect, name = "", ticket, problem } = form
  const textOf = textsIn(language)
  const again = `<span data-again>${escapeHtml(textOf("again"))}</span>`
  const password = `name="password" maxlength="${maxPasswordLength}" autocomplete="new-password"${problem ? describedByProblem : ""}`
  return page(
    form,
    textOf("new_title"),
    textOf("new_hint").replace("{name}", () => name.trim()),
    `${problemText(form)}
<p data-device-notes hidden class="mt-5 text-pretty">${escapeHtml(textOf("device_notes"))}</p>
${hidden("redirect", redirect)}${hidden("language", language)}${hidden("name", name)}${hidden("ticket", ticket)}
<div data-typed-password>${passwordField(language, password, again)}</div>
${button(textOf("create"))}
<a href="${escapeHtml(signInAddress(form))}" class="${buttonLook} mt-2 text-muted-foreground hover:text-foreground">${escapeHtml(textOf("back"))}</a>`,
    ' tabindex="-1" autofocus',
  )
}
