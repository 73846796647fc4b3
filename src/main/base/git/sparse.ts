import { dirname } from 'node:path/posix'
import { gitLineOrEmpty, runGit } from './runner.ts'
import { SAFE_WRITE } from './working-tree.ts'

/** Checks the files' folders out too, where the user has only some of them. Answers whether there was anything to do. */
export async function checkOutMore(dir: string, files: readonly string[]): Promise<boolean> {
  const settingOf = (name: string) => gitLineOrEmpty(dir, ['config', '--type=bool', `core.${name}`])
  if ((await settingOf('sparseCheckout')) !== 'true') return false
  const byPattern = (await settingOf('sparseCheckoutCone')) === 'false'
  const wanted = byPattern
    ? files.map((file) => `/${file.replace(/[\\*?[\]]/g, '\\$&')}`)
    : files.map((file) => dirname(file)).filter((folder) => folder !== '.')
  if (wanted.length === 0) return false
  const input = [...new Set(wanted)].map((line) => `${line}\n`).join('')
  await runGit(dir, [...SAFE_WRITE, 'sparse-checkout', 'add', '--stdin'], { input, long: true })
  return true
}
