import type { LockContext } from "@powersync/common"
import type { ValueColumn, WritableTable } from "#exchange/syncedTables.ts"

type Values = Readonly<Record<string, string | number | null>>

/**
 * Adds a row with all columns that devices write. The compiler names the places where one is
 * missing.
 */
export const insertRow = async <Table extends WritableTable>(
  tx: Pick<LockContext, "execute">,
  table: Table,
  row: Values & Readonly<Record<ValueColumn<Table>, string | null>>,
  onConflict = "",
): Promise<void> => {
  const columns = Object.keys(row)
  await tx.execute(
    `INSERT INTO ${table} (${columns.join(", ")})
    VALUES (${columns.map(() => "?").join(", ")}) ${onConflict}`,
    Object.values<string | number | null>(row),
  )
}
