/** Stands in the head of the page of a build, which knows where the worker lies. */
import { startFirstWorker } from "#data/sync/firstWorker.ts"

declare const databaseWorkerUrl: string

startFirstWorker(databaseWorkerUrl)
