// Checks that take long, for a thread of their own: unpacking, hashing, and JSON Schemas that other people wrote.

import { inspectPackage } from './inspection.ts'
import { parseManifest } from './manifest.ts'
import { readFolder } from './reading.ts'
import { validateValue } from './tool-schema.ts'

function isManifest(raw: unknown): boolean {
  try {
    parseManifest(raw)
    return true
  } catch {
    return false
  }
}

export const checks = {
  inspect: inspectPackage,
  /** Of the files that lie in the folder of a version now. */
  digest: async (folder: string): Promise<string> => (await readFolder(folder)).digest(),
  /** Whether each of them is still good, for this version of the application. */
  areManifests: async (raw: readonly unknown[]): Promise<boolean[]> => raw.map(isManifest),
  /** Fails unless the value fits the schema of a tool. */
  validate: async (schema: object, value: unknown): Promise<void> => validateValue(schema, value),
}

export type PackageChecks = typeof checks
