import type { AdapterContext } from '../types.ts'
import { type Env, splitCmd } from './command.ts'
import { cliVersion } from './version.ts'

export interface OpencodeModel {
  providerID: string
  modelID: string
}

const MODEL_LINE = /^([^\s/]+)\/(\S+)$/

/** The version that a session operation speaks to; the older one when the program does not tell. */
export async function majorFor(bin: string, { cmd, cwd }: AdapterContext, env: Env): Promise<number> {
  return (await cliVersion(bin, splitCmd(cmd).slice(1), { cwd, env })).major ?? 1
}

/** What the program is started with, for the version that it is. */
export const cliArgs = (
  { cmd }: Pick<AdapterContext, 'cmd'>,
  major: number,
  v1Words: readonly string[],
  v2Words: readonly string[],
): string[] => [...splitCmd(cmd).slice(1), ...(major < 2 ? v1Words : v2Words)]

export const parseModels = (stdout: string): OpencodeModel[] =>
  stdout.split('\n').flatMap((line) => {
    const [, providerID, modelID] = MODEL_LINE.exec(line.trim()) ?? []
    return providerID && modelID ? [{ providerID, modelID }] : []
  })

/** The model of a conversation among those at hand, else the nearest to it. */
export function pickModel(
  models: readonly OpencodeModel[],
  meta: { model?: string; modelProvider?: string },
): OpencodeModel | undefined {
  const model = meta.model?.trim()
  const provider = meta.modelProvider?.trim()
  const named = model ? models.filter(({ modelID }) => modelID === model) : []
  return named.find(({ providerID }) => providerID === provider) ?? named[0] ?? models[0]
}
