// OpenCode keeps its sessions in a database whose tables change between versions: everything is asked of the program.

import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { broughtPackages, commonDirOf } from '#main/base/git'
import { folderOutsideProjects, opencodeProfileEnv, pathOutsideProjects } from '#main/base/platform'
import { parseJson } from '#main/base/timing'
import { isTrusted } from '#main/base/trust'
import { messageOf } from '#shared/base'
import type { AdapterContext } from '../types.ts'
import { type Env, findOnPath, splitCmd } from './command.ts'
import { removeLeftLocks } from './left-locks.ts'
import { LIST_TIMEOUT_MS, type OpencodeRunResult, runForBytes } from './run.ts'
import { cliArgs } from './subcommands.ts'
import { cliVersion, opencodeMajorSync } from './version.ts'

export const SESSION_ID_RE = /^ses_[A-Za-z0-9]+$/
const ERROR_CHARS = 400
const NOT_TRUSTED = 'версия 1 выполняет программы из папки проекта, а доверие к ней не подтверждено'

export type Answer = OpencodeRunResult<Buffer>

export interface Opencode {
  major: number
  /** Runs a subcommand, given in the words of 1.x and in those of 2.x. */
  run(v1Words: readonly string[], v2Words: readonly string[], timeout?: number): Promise<Answer>
}

const NOTHING_ELSE = {
  // Any subcommand would ask the vendor for its list of models, past the network guard. Sessions need no network.
  OPENCODE_DISABLE_MODELS_FETCH: '1',
  npm_config_offline: 'true',
  // Most subcommands start the plugins and servers of the project in whose folder they run.
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  // On Windows the program's launcher would look for Node.js in that folder first.
  NoDefaultCurrentDirectoryInExePath: '1',
}

export const envFor = ({ env }: AdapterContext): Env => ({
  ...process.env,
  ...opencodeProfileEnv(),
  ...env,
  ...NOTHING_ELSE,
})

let routeEnv = async (): Promise<Env> => ({})

/** Whatever it is asked, the program also fetches its list of models. `ask` names the way out for each run. */
export function routeOpencodeRuns(ask: typeof routeEnv): void {
  routeEnv = ask
}

/**
 * Whatever 1.x is asked, it runs what it takes for its package "esprima" in the folder where it starts: one in `node_modules`, or
 * any file that `tsconfig.json` or `package.json` give out as that. So for a stranger's project it starts in an empty folder, which
 * belongs to the same repository and so has the same sessions.
 */
async function besideProject(project: string, run: (cwd: string) => Promise<Answer>): Promise<Answer> {
  const folder = join(await folderOutsideProjects(), randomUUID())
  await mkdir(folder)
  try {
    const repository = await commonDirOf(project).catch(() => undefined)
    if (repository) await writeFile(join(folder, '.git'), `gitdir: ${repository}\n`)
    return await run(folder)
  } finally {
    // Windows keeps it while anything of the program's still runs there.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  }
}

/** An imported session belongs to the folder where the program has started. */
async function inProject(project: string, run: (cwd: string) => Promise<Answer>): Promise<Answer> {
  if ((await broughtPackages(project)).length === 0) return run(project)
  return { code: 1, stdout: Buffer.alloc(0), stderr: NOT_TRUSTED }
}

/** Nothing when it is not installed. */
export async function findOpencode(ctx: AdapterContext): Promise<Opencode | undefined> {
  const trusted = await isTrusted(ctx.cwd)
  const outside = trusted ? {} : { PATH: await pathOutsideProjects() }
  const place = { cwd: ctx.cwd, env: { ...envFor(ctx), ...outside } }
  const bin = findOnPath(ctx.cmd, place.env)
  if (!bin) return undefined
  const { major: told } = await cliVersion(bin, splitCmd(ctx.cmd).slice(1), place.env)
  // On a busy machine it may not tell in time.
  const major = told ?? opencodeMajorSync(ctx.cmd, place.env) ?? 1
  return {
    major,
    async run(v1Words, v2Words, timeout = LIST_TIMEOUT_MS) {
      const env = { ...place.env, ...(await routeEnv()) }
      const args = cliArgs(ctx, major, v1Words, v2Words)
      const runIn = (cwd: string) => runForBytes(bin, args, { cwd, env, timeout })
      const guarded = v1Words[0] === 'import' ? inProject : besideProject
      const answer = await (trusted || major >= 2 ? runIn(ctx.cwd) : guarded(ctx.cwd, runIn))
      if (major < 2) await removeLeftLocks(env)
      return answer
    },
  }
}

export function checkedSessionId(id: string): string {
  if (!SESSION_ID_RE.test(id)) throw new Error(`недопустимый id сессии opencode: ${id}`)
  return id
}

/** What a subcommand of sessions is called in messages. */
export const commandName = ({ major }: Opencode, verb: string): string =>
  `opencode ${major < 2 ? '' : 'session '}${verb}`

export const failureOf = ({ code, stderr }: Answer): string =>
  `завершился с кодом ${code}: ${stderr.trim().slice(0, ERROR_CHARS) || 'без вывода'}`

export const jsonOf = ({ stdout }: Answer, command: string): Promise<unknown> =>
  parseJson(stdout).catch((error) => {
    throw new Error(`${command} вернул не JSON: ${messageOf(error)}`)
  })
