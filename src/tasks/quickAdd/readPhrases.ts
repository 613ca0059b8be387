/** What the readers of days, times and repeats share: places in the text, signs and numerals. */

/** A value that was read, and the place where its words end. */
export interface Phrase<Value> {
  readonly value: Value
  readonly end: number
}

/** Matches a pattern at exactly this place. All patterns have the flag "y". */
export const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

const plainSigns: Readonly<Record<string, string>> = {
  週: "周",
  後: "后",
  點: "点",
  兩: "两",
  號: "号",
  禮: "礼",
  這: "这",
  個: "个",
  時: "时",
  間: "间",
  裡: "里",
  裏: "里",
  鐘: "钟",
  鍾: "钟",
  節: "节",
  線: "线",
  樓: "楼",
  門: "门",
  診: "诊",
  廳: "厅",
  館: "馆",
  機: "机",
  場: "场",
  車: "车",
  電: "电",
  遊: "游",
  買: "买",
  訂: "订",
  寫: "写",
  聽: "听",
  搶: "抢",
  給: "给",
  約: "约",
  簽: "签",
  續: "续",
  檢: "检",
  準: "准",
  備: "备",
  複: "复",
  預: "预",
  習: "习",
  練: "练",
  題: "题",
  級: "级",
  訴: "诉",
  問: "问",
  訪: "访",
  顧: "顾",
  學: "学",
  "：": ":",
  "／": "/",
  "－": "-",
  "．": ".",
  "～": "~",
}

const foreignSigns = new RegExp(`[${Object.keys(plainSigns).join("")}]`, "g")

/**
 * Replaces traditional characters and full-width signs with those in the patterns.
 * Every letter keeps its place.
 */
export const toPlainSigns = (text: string): string =>
  text
    .replace(foreignSigns, sign => plainSigns[sign]!)
    .replace(/[０-９]/g, digit => String.fromCharCode(digit.charCodeAt(0) - 0xfee0))
    // "下午三时" is a time, but "一时半会" and "十二时辰" aren't.
    .replace(/(?<=[\d一二两三四五六七八九十])时(?![间段候辰区區代差]|半[会刻])/g, "点")

const chineseDigits: Readonly<Record<string, number>> = {
  一: 1,
  二: 2,
  两: 2,
  三: 3,
  四: 4,
  五: 5,
  六: 6,
  七: 7,
  八: 8,
  九: 9,
}

/** Reads "12", "十二" and "二十一". Null for anything that isn't a number, such as "三四". */
export const readNumeral = (text: string): number | null => {
  if (/^\d+$/.test(text)) return Number(text)
  const parts = /^([一二两三四五六七八九])?(十)?([一二三四五六七八九])?$/.exec(text)
  if (!parts) return null
  const [, first, ten, last] = parts
  if (!ten) return first && !last ? chineseDigits[first]! : null
  return (first ? chineseDigits[first]! : 1) * 10 + (last ? chineseDigits[last]! : 0)
}
