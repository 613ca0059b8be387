/*
 * Holds the wording for databases, which here are views that collect notes by type. It covers
 * creating one, choosing its types, showing and filtering its contents, and putting it in the
 * trash. The texts keep the database apart from its notes: removing the first leaves the second in
 * place.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Both trashed and foreverNote tell the user that the notes stay, so code that also removed notes
 * would contradict them. In showing, 20 shown out of 134 gives "20 of 134" in English and "显示 20 /
 * 134" in Simplified Chinese; both values have to be passed. The row newClass puts the typed name
 * in quotation marks, which would stand empty without a name, and newClassBlank is the wording
 * that needs none. A database has to keep at least one type, which atLeastOne explains.
 */
export const databaseTexts = {
  "database.name": ["数据库", "資料庫", "Database"],
  "database.trashed": [
    "数据库已移到回收站，里面的笔记都还在",
    "資料庫已移到垃圾桶，裡面的筆記都還在",
    "The database is in the trash. The notes that it showed stay.",
  ],
  "database.showing": [
    "显示 {{shown}} / {{total}}",
    "顯示 {{shown}} / {{total}}",
    "{{shown}} of {{total}}",
  ],
  "database.missingSource": [
    "这个数据库的类型已不存在，请重新选择来源",
    "這個資料庫的類型已不存在，請重新選擇來源",
    "The types of this database are gone. Choose new ones.",
  ],
  "database.create": ["新建数据库", "新增資料庫", "New database"],
  "database.newName": ["数据库名称", "資料庫名稱", "Name of the database"],
  "database.kind": ["收集哪种笔记", "收集哪種筆記", "What it collects"],
  "database.kindHint": [
    "类型决定笔记有哪些属性，之后可以更改",
    "類型決定筆記有哪些屬性，之後可以更改",
    "The type decides which properties the notes have. You can change it later.",
  ],
  "database.newClass": ["新类型“{{name}}”", "新類型「{{name}}」", "New type “{{name}}”"],
  "database.newClassBlank": ["新类型", "新類型", "New type"],
  "database.pickKind": ["请先选择类型", "請先選擇類型", "Choose a type first"],
  "database.occupied": ["这个名称已被使用", "這個名稱已被使用", "This name is taken"],
  "database.existing": ["已有的数据库", "既有的資料庫", "Databases you have"],
  "database.foreverNote": [
    "数据库中的笔记会保留。",
    "資料庫中的筆記會保留。",
    "The notes that the database shows stay.",
  ],
  "database.menu": ["数据库显示", "資料庫顯示", "How it shows"],
  "database.empty": ["这里还没有内容。", "這裡還沒有內容。", "Nothing here yet."],
  "database.openAll": ["打开全部 {{total}} 项", "開啟全部 {{total}} 項", "Open all {{total}}"],
  "database.source": ["来源", "來源", "Collects"],
  "database.filter": ["筛选", "篩選", "Filter"],
  "database.atLeastOne": [
    "至少要有一种类型",
    "至少要有一種類型",
    "It has to collect at least one type",
  ],
} as const satisfies TextTable
