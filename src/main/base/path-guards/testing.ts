import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'

/** A folder with these files for one test; answers what makes paths in it. */
export function folderWith(files: Record<string, string | Buffer> = {}): (name?: string) => string {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'files-')))
  onTestFinished(() => removeFolder(root))
  const at = (name = '') => join(root, name)
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), content)
  }
  return at
}
