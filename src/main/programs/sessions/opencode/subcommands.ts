import type { AdapterContext } from '../types.ts'
import { splitCmd } from './command.ts'

export interface OpencodeModel {
  providerID: string
  modelID: string
}

const MODEL_LINE = /^([^\s/]+)\/(\S+)$/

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

/**
 * The model of a conversation, when OpenCode has it from the same provider. There is no second choice: the list begins
 * with the vendor's hosted models, and a conversation must not go to a provider that the user did not choose.
 */
export const pickModel = (
  models: readonly OpencodeModel[],
  meta: { model?: string; modelProvider?: string },
): OpencodeModel | undefined =>
  models.find(({ providerID, modelID }) => providerID === meta.modelProvider?.trim() && modelID === meta.model?.trim())
