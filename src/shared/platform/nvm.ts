import { readdir, readFile } from 'node:fs/promises'
import { posix } from 'node:path'

/** The programs of a Node.js that nvm has installed. */
const PROGRAMS = /^(.+)\/versions\/node\/v[^/]+\/bin$/

export const hasNvm = (path: string): boolean => path.split(':').some((folder) => PROGRAMS.test(folder))

export const withoutNvm = (path: string): string =>
  path
    .split(':')
    .filter((folder) => !PROGRAMS.test(folder))
    .join(':')

/**
 * Another text whenever the default Node.js of the nvm in this PATH may be another one. The default may be as vague as "22" or
 * "the newest", so an installed version that fits counts too. Any other must change nothing: the user may have started the
 * application with a Node.js that isn't his default.
 */
export async function nvmDefault(path: string): Promise<string> {
  const [home] = path.split(':').flatMap((folder) => PROGRAMS.exec(folder)?.[1] ?? [])
  if (!home) return ''
  const named = (await readFile(posix.join(home, 'alias/default'), 'utf8').catch(() => '')).trim()
  const installed = await readdir(posix.join(home, 'versions/node')).catch(() => [])
  const [, number] = /^v?(\d.*)/.exec(named) ?? []
  return [named, ...installed.filter((name) => !number || `${name}.`.startsWith(`v${number}.`))].join('\n')
}
