import { mkdir } from 'node:fs/promises'
import { recordsOfLines } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import { type PhoneApp, PhoneError } from '../driver.ts'
import { run } from '../tools/index.ts'
import type { IosPhoneDeps } from './types.ts'

const LIST_APPS_MS = 60_000

export interface GoIosAnswer {
  code: number | null
  stdout: string
  stderr: string
  /** The JSON objects that it printed. */
  out: Record<string, unknown>[]
}

/** Each line is a bundle id, a name and a version. */
function parseApps(output: string): PhoneApp[] {
  return output.split('\n').flatMap((line) => {
    const [id = '', ...others] = line.trim().split(/\s+/)
    if (!/^[\w-]+(\.[\w-]+)+$/.test(id)) return []
    const name = others.length > 1 ? others.slice(0, -1) : others
    return { id, name: name.join(' ') || id }
  })
}

export type GoIos = ReturnType<typeof createGoIos>

/** go-ios for one phone. The signal ends what runs. */
export function createGoIos(
  udid: string,
  { tools, dataDir }: Pick<IosPhoneDeps, 'tools' | 'dataDir'>,
  signal?: AbortSignal,
) {
  async function ios(args: string[], timeoutMs = 30_000): Promise<GoIosAnswer> {
    const bin = await tools.ensure('go-ios')
    await mkdir(dataDir, { recursive: true, mode: PRIVATE_FOLDER })
    const answer = await run(bin, [...args, `--udid=${udid}`], { timeoutMs, cwd: dataDir, signal })
    return { ...answer, out: recordsOfLines(`${answer.stdout}\n${answer.stderr}`) }
  }

  return {
    ios,
    async listApps(all: boolean): Promise<PhoneApp[]> {
      const { code, stdout } = await ios(['apps', '--list', ...(all ? ['--all'] : [])], LIST_APPS_MS)
      if (code !== 0) throw new PhoneError('apps', 'iPhone не отдал список приложений')
      return parseApps(stdout)
    },
  }
}
