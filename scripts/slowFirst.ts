import { BaseSequencer, type TestSpecification } from "vitest/node"

/**
 * Runs these test files first, so that no long file runs alone at the end. Without a record of
 * earlier runs, Vitest takes big files for long ones.
 */
export const slowFirst = (isSlow: (path: string) => boolean) =>
  class extends BaseSequencer {
    override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
      const sorted = await super.sort(files)
      const slow = sorted.filter(({ moduleId }) => isSlow(moduleId))
      return [...slow, ...sorted.filter(file => !slow.includes(file))]
    }
  }
