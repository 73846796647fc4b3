import { existsSync } from 'node:fs'
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { reviseForeignText } from '#main/base/platform'
import { platform, shellWord } from '#shared/platform'
import { hooksEnvironment, untrustedIn } from './guard.ts'
import { checkoutAround } from './own-settings.ts'
import type { GitOptions } from './process.ts'
import { commonDirOf } from './repository.ts'
import { runGit, runGitWithHooks } from './runner.ts'

const HOOK_NAME = /^[a-z][a-z-]*$/

/** Where the next step of git looks for hooks. */
export async function hooksDirOf(root: string): Promise<string> {
  // The guard names another folder.
  const checkout = (await untrustedIn(root)) ? undefined : await checkoutAround(root)
  // A file that the settings include may name another one since.
  const isCertain = checkout && ![...checkout.inForce.keys()].some((key) => key.startsWith('include'))
  if (isCertain) return checkout.hooks
  const asked = ['rev-parse', '--git-path', 'hooks']
  return resolve(root, (await runGit(root, asked, { env: await hooksEnvironment(root) })).replace(/\r?\n$/, ''))
}

/**
 * Runs a command with all the hooks of the project but these. Git can only be told to leave out all of them, or two kinds at
 * once; so it gets a folder of hooks that call the others where they are, since many look for what lies beside them.
 */
export async function runGitWithoutHooks(
  root: string,
  leftOut: readonly string[],
  args: readonly string[],
  options?: GitOptions,
): Promise<string> {
  const folder = await hooksDirOf(root)
  const hooks = (await readdir(folder).catch(() => [])).filter((name) => HOOK_NAME.test(name))
  if (!hooks.some((name) => leftOut.includes(name))) return runGitWithHooks(root, args, options)
  const others = await mkdtemp(join(await commonDirOf(root), 'yelto-hooks-'))
  try {
    for (const name of hooks.filter((hook) => !leftOut.includes(hook))) {
      const hook = shellWord(join(folder, name).replaceAll('\\', '/'))
      // Git leaves a hook alone that is no program.
      await writeFile(join(others, name), `#!/bin/sh\n[ ! -x ${hook} ] || exec ${hook} "$@"\n`, { mode: 0o755 })
    }
    return await runGitWithHooks(root, ['-c', `core.hooksPath=${others}`, ...args], options)
  } finally {
    await rm(others, { recursive: true, force: true })
  }
}

/** In the hook of `pre-commit`. */
const PYTHON = /^INSTALL_PYTHON='?([^'\n]+)/m

/**
 * All copies of a project have the same hooks, and `pre-commit` writes into its own which Python has installed it. Once that
 * one has gone, with its copy or from it, no commit would succeed anywhere: the hook is to take the project's. Where that one
 * lacks `pre-commit`, the hook finds the user's own by itself, as long as its Python is missing.
 */
export async function leadHooksBack(repo: string, copy: string): Promise<void> {
  const folder = join(await commonDirOf(repo), 'hooks')
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isFile()) continue
    await reviseForeignText(join(folder, entry.name), (text) => {
      if (!text.startsWith('#!')) return text
      const led = text.replaceAll(resolve(copy) + sep, resolve(repo) + sep)
      const [, python] = PYTHON.exec(led) ?? []
      return python && !existsSync(join(dirname(python), platform.exeName('pre-commit'))) ? text : led
    })
  }
}

/**
 * All copies have the same settings too. In them tools name a program by its full path, as `nbstripout --install` does with the Python
 * of its filter: without that one git would take no notebook any more, or take it with all that the filter keeps out.
 */
export async function leadSettingsBack(repo: string, copy: string): Promise<void> {
  const folders = [resolve(copy) + sep, resolve(repo) + sep]
  const [from = '', to = ''] = folders.map((folder) => folder.replaceAll('\\', '/'))
  for (const setting of (await runGit(repo, ['config', '--local', '--list', '-z'])).split('\0')) {
    const [key = '', value = ''] = setting.split(/\n(.*)/s)
    const led = value.replaceAll(folders[0]!, folders[1]!).replaceAll(from, to)
    if (led !== value) await runGit(repo, ['config', '--local', '--fixed-value', key, led, value])
  }
}
