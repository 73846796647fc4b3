import { join } from 'node:path'
import { callsInThread } from '#main/base/timing'
import type { PackageChecks } from './checks.ts'

const CHECKS: (keyof PackageChecks)[] = ['inspect', 'digest', 'areManifests', 'validate']
/** A schema can be written so that its check never ends. */
const LIMITS = { mostMs: 30_000, tooLong: 'Проверка расширения заняла слишком много времени' }

/** `dist`: the folder of the built programs. */
export const checksInThread = (dist: string): PackageChecks =>
  callsInThread<PackageChecks>(join(dist, 'extension-checks.js'), CHECKS, LIMITS)
