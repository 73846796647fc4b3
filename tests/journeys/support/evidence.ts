import { mkdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { removeFolder } from '../../remove-folder.ts'

const RESULTS = fileURLToPath(new URL('../../../test-results', import.meta.url))
const PICTURE_MS = 5000
const PRINTED_LOG_LINES = 40

interface FailedTest {
  name: string
  file: { name: string }
}

/** Saves what a failed journey last looked like. The end of the log is printed too: a CI run keeps no files. */
export async function leaveEvidence(test: FailedTest, pages: Page[], log: string): Promise<void> {
  const name = test.name.replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 80)
  const folder = join(RESULTS, basename(test.file.name, '.test.ts'), name)
  removeFolder(folder)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'application.log'), log)
  // A page that hangs or is gone gives no picture; the others still do.
  await Promise.allSettled(
    pages.map((page, i) => page.screenshot({ path: join(folder, `window-${i + 1}.png`), timeout: PICTURE_MS })),
  )
  console.error(`Pictures and log: ${folder}\n${log.split('\n').slice(-PRINTED_LOG_LINES).join('\n')}`)
}
