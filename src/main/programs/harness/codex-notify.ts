import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { globalPath, installNodeScript, nodeCommand, tomlStr } from '#main/base/platform'
import notifyScript from './scripts/codex-notify.mjs?raw'

/** The user's own notify program: the last override that names one, else that of the user's file. */
export function chainedCodexNotify(configText: string, overrides: readonly string[]): string[] {
  const named = [configText, ...overrides].map((text) => parse(text).notify).filter((notify) => notify !== undefined)
  const notify = named.at(-1) ?? []
  const isCommand = Array.isArray(notify) && notify.every((part) => typeof part === 'string')
  if (!isCommand) throw new Error('Invalid notify command')
  return notify as string[]
}

/** Makes Codex report the end of each turn to us and then to the user's own program; none leaves his setting in force. */
export function codexNotifyOverride(codexHome: string, overrides: readonly string[]): string | undefined {
  try {
    const config = join(codexHome, 'config.toml')
    const prior = chainedCodexNotify(existsSync(config) ? readFileSync(config, 'utf8') : '', overrides)
    const script = globalPath('yelto-codex-notify.mjs')
    installNodeScript(script, notifyScript)
    const command = [...nodeCommand(script), Buffer.from(JSON.stringify(prior)).toString('base64')]
    return `notify=[${command.map(tomlStr).join(',')}]`
  } catch (error) {
    console.warn('[codex-notify] Could not install completion bridge; preserving existing notify', error)
    return undefined
  }
}
