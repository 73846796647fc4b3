import { execFile } from 'node:child_process'
import { cpSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { removeFolder } from '../../remove-folder.ts'

const ROOT = fileURLToPath(new URL('../../..', import.meta.url))
const READ_BY_BUILD = ['src', 'assets', 'scripts', 'package.json', 'tsconfig.json']

/** A copy of the application's sources in which a test changes something before it builds them. */
export function copySources() {
  const folder = mkdtempSync(join(tmpdir(), 'yelto-changed-'))
  for (const name of READ_BY_BUILD) cpSync(join(ROOT, name), join(folder, name), { recursive: true })
  symlinkSync(join(ROOT, 'node_modules'), join(folder, 'node_modules'))
  const run = (...args: string[]) => promisify(execFile)(process.execPath, args, { cwd: folder })
  return {
    path: (file: string) => join(folder, file),
    /** Puts a text before a line that the file has once. */
    insert(file: string, before: string, text: string) {
      const path = join(folder, file)
      const parts = readFileSync(path, 'utf8').split(before)
      if (parts.length !== 2) throw new Error(`"${before}" stands ${parts.length - 1} times in ${file}`)
      writeFileSync(path, parts.join(text + before))
    },
    /** What the compiler finds wrong in the application, without its tests. */
    async faults(): Promise<string> {
      const tests = ['**/*.test.ts', '**/*.test.tsx', '**/testing.ts', '**/testing.tsx', '**/test-*.ts']
      const config = { extends: './tsconfig.json', include: ['src'], exclude: tests }
      writeFileSync(join(folder, 'tsconfig.application.json'), JSON.stringify(config))
      const checked = run('node_modules/typescript/bin/tsc', '-p', 'tsconfig.application.json', '--pretty', 'false')
      return checked.then(({ stdout }) => stdout).catch(({ stdout }) => stdout)
    },
    /** Answers the main program. */
    async build(): Promise<string> {
      await run('scripts/build.mjs')
      return join(folder, 'dist/main.js')
    },
    remove: () => removeFolder(folder),
  }
}
