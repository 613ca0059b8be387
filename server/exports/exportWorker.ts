/** The thread that writes an export's package. */
import { parentPort, workerData } from "node:worker_threads"
import { writeLibraryPackage } from "./libraryPackage.ts"

parentPort!.postMessage(await writeLibraryPackage(workerData))
