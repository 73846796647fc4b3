import { readdirSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { expect } from 'vitest'

/** Where `npm run test:agents` installs the programs. */
export const PROGRAMS = resolve('node_modules/.cache/agents/node_modules/.bin')

/** The largest process in the pane's terminal: the system ends that one first when memory is short. */
export function programOf(paneId: string, home: string): number {
  const sizes = readdirSync('/proc').flatMap((name) => {
    try {
      const env = readFileSync(`/proc/${name}/environ`, 'latin1').split('\0')
      const stat = readFileSync(`/proc/${name}/stat`, 'latin1')
      const [, , group, , , foreground] = stat
        .slice(stat.lastIndexOf(')') + 2)
        .split(' ')
        .map(Number)
      const isIn = env.includes(`YELTO_PANE_ID=${paneId}`) && env.includes(`HOME=${home}`)
      if (!isIn || group !== foreground) return []
      return [[Number(readFileSync(`/proc/${name}/statm`, 'latin1').split(' ')[1]), Number(name)] as const]
    } catch {
      return [] // it has ended meanwhile
    }
  })
  const [largest] = sizes.sort(([one], [other]) => other - one)
  return largest?.[1] ?? expect.fail(`No program in ${paneId}`)
}
