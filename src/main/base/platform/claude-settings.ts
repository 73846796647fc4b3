import { constants, existsSync } from 'node:fs'
import { copyFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, textOrEmpty } from '#shared/base'
import { platform } from '#shared/platform'
import type { ClaudeConfig, ClaudeConfigPatch } from '#shared/programs/settings'
import { claudeHome } from './data-roots.ts'
import { inFileTurn } from './foreign-file.ts'
import { type JsonObject, parseJsonText, type Revise, reviseJson } from './json-object.ts'

/** The script of our hooks, by whose name they are told from the user's. */
export const CLAUDE_HOOK = 'yelto-hook.mjs'

const claudeSettingsPath = (home = claudeHome()): string => join(home, 'settings.json')

export class UnreadableClaudeSettings extends Error {}

/** The user's file; never an empty stand-in for one that could not be read, which the next save would write. */
async function readSettingsRaw(path = claudeSettingsPath()): Promise<JsonObject> {
  let content: string
  try {
    content = await readFile(path, 'utf8')
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') return {}
    throw new UnreadableClaudeSettings(`settings.json Claude не читается (${message}), не сохраняю`)
  }
  let settings: unknown
  try {
    settings = parseJsonText(content)
  } catch (error) {
    throw new UnreadableClaudeSettings(
      `в ${path} ошибка JSON (${(error as Error).message}) — исправьте файл, иначе сохранение стёрло бы его`,
    )
  }
  if (!isRecord(settings)) throw new UnreadableClaudeSettings(`${path} — не JSON-объект, не сохраняю`)
  return settings
}

/** Whether the user has chosen himself for how long Claude Code keeps its sessions. */
export const choosesClaudeCleanup = async (home?: string): Promise<boolean> =>
  'cleanupPeriodDays' in (await readSettingsRaw(claudeSettingsPath(home)))

export async function loadClaudeConfig(): Promise<ClaudeConfig> {
  const path = claudeSettingsPath()
  const exists = existsSync(path)
  const { model, permissions, effortLevel, theme } = await readSettingsRaw()
  return {
    exists,
    model: textOrEmpty(model),
    permissionMode: isRecord(permissions) ? textOrEmpty(permissions.defaultMode) : '',
    effortLevel: textOrEmpty(effortLevel),
    theme: textOrEmpty(theme),
    path,
  }
}

function withValue(settings: JsonObject, key: string, value: string | undefined): JsonObject {
  if (value === undefined) return settings
  const { [key]: _old, ...others } = settings
  return value ? { ...settings, [key]: value } : others
}

/** Newer models heed only an effort of their own. Claude Code's `/effort` keeps one under a model's full name. */
const MODEL_FAMILIES = ['opus', 'sonnet', 'haiku', 'fable']

function withModelEfforts(settings: JsonObject, effort: string | undefined): JsonObject {
  if (effort === undefined) return settings
  const { modelSettings, ...others } = settings
  const models = isRecord(modelSettings) ? modelSettings : {}
  const next: JsonObject = {}
  for (const name of new Set([...Object.keys(models), ...MODEL_FAMILIES])) {
    const changed = withValue(isRecord(models[name]) ? models[name] : {}, 'effortLevel', effort)
    if (Object.keys(changed).length > 0) next[name] = changed
  }
  return Object.keys(next).length > 0 ? { ...settings, modelSettings: next } : others
}

function applyPatch(settings: JsonObject, patch: ClaudeConfigPatch): JsonObject {
  let next = settings
  for (const key of ['model', 'effortLevel', 'theme'] as const) next = withValue(next, key, patch[key])
  next = withModelEfforts(next, patch.effortLevel)
  if (patch.permissionMode === undefined) return next
  const permissions = isRecord(next.permissions) ? next.permissions : {}
  return { ...next, permissions: withValue(permissions, 'defaultMode', patch.permissionMode) }
}

/**
 * Changes Claude Code's settings: whatever this process changes in them runs one after another, each on the file as
 * it is by then. `revise` may be called again when Claude Code wrote meanwhile, and answers nothing to leave the file.
 */
export function changeClaudeSettings(revise: Revise, home = claudeHome()): Promise<boolean> {
  const path = claudeSettingsPath(home)
  const read = () => readSettingsRaw(path)
  return inFileTurn(path, async () => {
    const settings = await read()
    if (!(await revise(settings))) return false
    await keepOriginal(path)
    return reviseJson(path, read, revise)
  })
}

/** The user's file as it was before the application first touched it. */
async function keepOriginal(path: string): Promise<void> {
  try {
    await copyFile(path, `${path}.yelto-bak`, constants.COPYFILE_EXCL)
  } catch {
    // the original was kept before, or there is nothing to keep
  }
}

async function patchSettings(patch: ClaudeConfigPatch): Promise<void> {
  await changeClaudeSettings((settings) => applyPatch(settings, patch))
}

export async function saveClaudeConfig(patch: ClaudeConfigPatch): Promise<ClaudeConfig> {
  await patchSettings(patch)
  return loadClaudeConfig()
}

/** Of the model service that we have Claude Code use: it is the application's own, before models of any vendor. */
export const isOwnService = (address = ''): boolean => address.startsWith('http://127.0.0.1:')

/**
 * For the settings of one launch, whose variables are given. In its auto mode Claude Code has its vendor's service check what
 * the agent does. Ours can't: a pane would ask about each command with "No" marked, and a chat refuse it without a question.
 */
export const withoutUncheckedMode = ({
  ANTHROPIC_BASE_URL,
}: Record<string, string> = {}): { disableAutoMode?: string } =>
  isOwnService(ANTHROPIC_BASE_URL) ? { disableAutoMode: 'disable' } : {}

/** In which Claude Code gets the token of our model service where the user's settings would overwrite the usual variable. */
export const CLAUDE_TOKEN = 'YELTO_CLAUDE_TOKEN'

/**
 * For `apiKeyHelper`: prints the key in that variable. Claude Code runs it time and again. Outside Windows an upgrade may
 * meanwhile remove the Node.js that we run on.
 */
export const keyCommand = (variable: string): string =>
  platform.isWindows ? `"${process.execPath}" -p process.env.${variable}` : `printenv ${variable}`
