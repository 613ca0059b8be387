/** The properties of the built-in classes. Ids and names are stored user data. */
import { classIds } from "./builtinClasses.ts"
import type {
  LabelProperty,
  ObjectProperty,
  PropertyDefinition,
  PropertyKind,
  PropertyOption,
} from "./propertyKinds.ts"

type More = Partial<PropertyDefinition>

const option = (id: string, name: string, color: string): PropertyOption => ({ id, name, color })

const plain = (kind: PropertyKind, id: string, name: string, more?: More): PropertyDefinition => ({
  id,
  kind,
  name,
  visibility: "always",
  ...more,
})

const label = (
  id: string,
  name: string,
  options: readonly PropertyOption[],
  more?: Pick<More, "defaultOption" | "locked">,
): LabelProperty => ({
  id,
  kind: "label",
  name,
  visibility: "always",
  multiple: false,
  options,
  ...more,
})

const link = (
  id: string,
  name: string,
  targetClassId: string,
  more?: { multiple?: boolean; anyClass?: boolean },
): ObjectProperty => ({
  id,
  kind: "object",
  name,
  visibility: "always",
  multiple: false,
  targetClassId,
  ...more,
})

export const maturityProperty = label(
  "97c51b08-8f75-4879-bbb9-6f6dfd790acb",
  "成熟度",
  [
    option("c83c1b8f-fcc5-44ac-b4fb-a0131bba9bd1", "p1-🫐seed-种子", "orange"),
    option("059a35c5-fc95-4097-9acb-9fbec0c55eae", "p2-🌱sprout-萌芽", "yellow"),
    option("a6620ee9-c995-4862-989e-4b7d5f5cd5e8", "p3-🪴budding-抽条", "rose"),
    option("e365e38f-66a5-4572-87a8-6cde9a77808f", "p4-🌸flowering-开花", "teal"),
    option("28365279-fd04-4252-8df0-5c25c1f5858f", "p5-🌲evergreen-长青", "green"),
  ],
  { defaultOption: "c83c1b8f-fcc5-44ac-b4fb-a0131bba9bd1" },
)

export const importanceProperty = label("e4d572f1-6d98-445b-a33e-d448e34c62e2", "重要性", [
  option("133cb099-a86d-4e61-9689-ca5a1d2a176f", "s1-★☆☆☆☆", "gray"),
  option("58617b2a-e311-4069-bd00-e46e34169cdb", "s2-★★☆☆☆", "purple"),
  option("a2a7a1ee-3daf-4d79-9d5a-b14223c0b930", "s3-★★★☆☆", "indigo"),
  option("cd9f0535-ce85-4f20-99fe-247ea0b0fd3a", "s4-★★★★☆", "lime"),
  option("3676db35-c233-4704-a147-d93aad536502", "s5-★★★★★", "red"),
])

export const authorProperty = link(
  "0b6c2f6a-93d1-4d0e-8a57-4e1c7f2a9b01",
  "作者",
  classIds.person,
  { multiple: true },
)

export const publishYearProperty = plain("number", "1c7d3a7b-a4e2-4e1f-9b68-5f2d8a3b0c02", "出版年")

export const readingLogProperty = plain("text", "2d8e4b8c-b5f3-4f20-8c79-6a3e9b4c1d03", "阅读记录")

export const myRatingProperty = plain("number", "3e9f5c9d-c6a4-4031-9d8a-7b4f0c5d2e04", "我的评分")

export const directorProperty = link(
  "4fa06dae-d7b5-4142-8e9b-8c501d6e3f05",
  "导演",
  classIds.person,
  { multiple: true },
)

export const releaseYearProperty = plain(
  "number",
  "50b17ebf-e8c6-4253-9fac-9d612e7f4006",
  "上映年份",
)

export const watchDateProperty = plain("date", "61c28fc0-f9d7-4364-80bd-ae723f805107", "观看日期")

export const familyMovieProperty = plain(
  "checkbox",
  "72d390d1-0ae8-4475-91ce-bf8340916208",
  "家庭电影",
)

export const dayScoreProperty = plain("number", "83e4a1e2-1bf9-4586-a2df-c0945a027309", "评分", {
  visibility: "hideEmpty",
})

export const okrPeriodProperty = link(
  "94f5b2f3-2c0a-4697-b3e0-d1a56b13840a",
  "周期",
  classIds.period,
)

export const okrParentProperty = link(
  "a506c304-3d1b-47a8-84f1-e2b67c24951b",
  "上级 OKR",
  classIds.okr,
)

export const okrAreaProperty = label("b617d415-4e2c-48b9-95a2-f3c78d35a62c", "领域", [
  option("c728e526-5f3d-49ca-a6b3-04d89e46b73d", "工作", "blue"),
  option("d839f637-604e-4adb-b7c4-15e9af57c84e", "学习", "green"),
  option("e94a0748-715f-4bec-88d5-26fab068d95f", "生活", "orange"),
  option("fa5b1859-8260-4cfd-99e6-370bc179ea60", "财务", "purple"),
])

export const periodGranularityProperty = label(
  "c1d2e3f4-5a6b-4c7d-8e9f-0a1b2c3d4e5f",
  "粒度",
  [
    option("week", "周", "orange"),
    option("month", "月", "yellow"),
    option("quarter", "季", "teal"),
    option("year", "年", "purple"),
  ],
  { locked: true },
)

const taskStatusOptions: readonly PropertyOption[] = [
  option("next", "下一步", "blue"),
  option("doing", "进行中", "amber"),
  option("waiting", "等待", "purple"),
  option("someday", "将来也许", "gray"),
  option("done", "完成", "green"),
  option("dropped", "放弃", "gray"),
]

export const taskStatusProperty = label(
  "f73a6807-67bf-4345-a846-f7aea999264e",
  "状态",
  taskStatusOptions,
)

export const taskQuadrantProperty = label("35baf152-aa19-4443-b9dc-32a88c070cfb", "四象限", [
  option("q1", "重要且紧急", "red"),
  option("q2", "重要不紧急", "orange"),
  option("q3", "紧急不重要", "yellow"),
  option("q4", "不重要不紧急", "gray"),
])

export const taskDateProperty = plain("date", "268995d3-6ddf-4779-b1eb-8c910c2fe4df", "日期")

export const taskDeadlineProperty = plain("date", "8a2cb3ef-d2df-44a9-876e-66fe68b2aa82", "截止")

export const taskRepeatProperty = plain("text", "db74f115-0208-4e17-a279-1e21d718492f", "重复", {
  visibility: "hideEmpty",
})

export const taskRelatedProperty = link(
  "7aeed074-ad0d-4f08-a13f-601e59188520",
  "关联",
  classIds.page,
  { multiple: true, anyClass: true },
)

export const taskCompletedProperty = plain(
  "date",
  "ac25da84-fe92-4061-b551-902991f29321",
  "完成时间",
  { locked: true },
)

export const articleQualityProperty = label("6ec59ede-2690-450d-a84f-1888a61fb44f", "信息质量分", [
  option("a9d22deb-26cd-4541-90c1-9e56c46a7615", "★☆☆☆☆", "gray"),
  option("954c83ec-9087-4590-ba42-74429816ebd9", "★★☆☆☆", "gray"),
  option("317a3a28-6d48-4ac8-b26f-490fa3c80a84", "★★★☆☆", "yellow"),
  option("e9803519-9c1d-4246-a3c2-bf48fbc59dc5", "★★★★☆", "red"),
  option("a2ee7809-a225-4d76-9b7f-d5b84f0f01f7", "★★★★★", "lime"),
])

export const articleSourceTitleProperty = plain(
  "text",
  "101fbb11-a0c0-4dea-8ca4-cf1aacbd180d",
  "原文标题",
)

export const articleIssueProperty = plain(
  "text",
  "6040b5f4-fb42-4066-b389-95953fe1c051",
  "📰 quillon AI 日报",
)

export const articleCategoryProperty = label("1ffd7f35-a6d8-439e-b060-445d52738331", "分类", [
  option("dc56d98f-775f-4221-b27b-b5a0748b23e9", "文章", "red"),
  option("829eab6b-c3de-4fd6-bf67-5dd51967e839", "视频", "orange"),
  option("591724b7-d966-427a-87c5-2202a09551ad", "播客", "amber"),
  option("0aab6a96-bbf4-4759-9eaf-8f8539b2e8f2", "推文", "yellow"),
  option("a4d31697-6f7a-44b7-929f-6053b1ae8afc", "代码库", "lime"),
  option("a2b961bc-8275-421a-8a8b-194c9a6e49e0", "PDF", "green"),
  option("7f45d8ba-ea09-4311-ae7b-1e4adbb7104c", "书籍", "emerald"),
  option("a1b37a1f-1bc1-4390-84d8-d65ef6e134f9", "AI 动态", "teal"),
])

export const articleIntroProperty = plain(
  "text",
  "8e3c3256-882a-444c-9b50-c93604319d62",
  "一句话介绍",
)

export const articleLinkProperty = plain(
  "url",
  "5c614a3c-5545-4cd0-9714-2ed1b69fadde",
  "zevrin link",
)

export const articleSourceLinkProperty = plain(
  "url",
  "0b2bb065-b683-45de-8beb-e6592c8b8160",
  "source link",
)

/** Properties with years, whose numbers are written as 2026 and not as 2,026. */
export const yearProperties: readonly PropertyDefinition[] = [
  publishYearProperty,
  releaseYearProperty,
]

export interface RatingLevel {
  readonly scale: "maturity" | "importance"
  /** 1 to 5. */
  readonly level: number
}

/** The level that an option of the maturity or importance property stands for. */
export const ratingLevelOf = (optionId: string): RatingLevel | null => {
  const levelIn = (property: LabelProperty) =>
    property.options.findIndex(candidate => candidate.id === optionId) + 1
  const maturity = levelIn(maturityProperty)
  if (maturity > 0) return { scale: "maturity", level: maturity }
  const importance = levelIn(importanceProperty)
  return importance > 0 ? { scale: "importance", level: importance } : null
}
