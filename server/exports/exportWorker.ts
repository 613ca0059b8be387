/** The thread that writes the package of an export. */
import { parentPort, workerData } from "node:worker_threads"
import { writeLibraryPackage } from "./libraryPackage.ts"

parentPort!.postMessage(await writeLibraryPackage(workerData))
