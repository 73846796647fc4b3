import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { rulesFor } from '#main/base/git'

/** How programs in Python and Node.js say that they don't find a file. */
const NOT_FOUND =
  /(?:No module named|No such file or directory:|no such file or directory, \w+|Cannot find module) ['"](?:\/app\/|\.\/)?(\w[\w./-]*)['"]/g

/**
 * The files that a program has missed on its server while they lie in the project: git ignores them, so they weren't sent. Many
 * bots have their token in such a `config.py`.
 */
export async function ignoredInLog(root: string, log: string): Promise<string[]> {
  const named = Array.from(log.matchAll(NOT_FOUND), ([, name = '']) => name)
  const paths = named.flatMap((name) => [name, `${name.replaceAll('.', '/')}.py`, `${name}.js`, `${name}.json`])
  const here = [...new Set(paths)].filter((path) => existsSync(join(root, path)))
  const rules = await rulesFor(root, here)
  return rules.flatMap(({ source, path }) => (source.endsWith('.gitignore') ? `${path} (из-за .gitignore)` : []))
}
