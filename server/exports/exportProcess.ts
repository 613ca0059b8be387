/** The process that writes the package of an export. */
import { receiveTask } from "../fairness/ownProcess.ts"
import type { ExportTask } from "./exportJobs.ts"
import { writeLibraryPackage } from "./libraryPackage.ts"

process.on("uncaughtException", error => process.send!({ error }))
process.send!({ counts: await writeLibraryPackage(await receiveTask<ExportTask>()) })
