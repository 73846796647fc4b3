import { stat } from 'node:fs/promises'
import { loadClaudeConfig } from '#main/base/platform'
import { objectOrEmpty, recordsOfLines, textOrEmpty } from '#shared/base'
import { readTailText } from '../scan.ts'
import { claudeSettingsFor } from './settings.ts'
import { locateClaudeSession } from './transcript-index.ts'

const TAIL_BYTES = 262_144

/** As "claude-opus-5-6" or "claude-3-5-sonnet-20241022". */
const MODEL = /^claude-(?:\d+-)*([a-z]+)/

/**
 * The family of the model that last answered in a conversation of Claude Code, which its program takes as a name; nothing
 * while none has. The model itself may have been retired since.
 */
export async function servedClaudeModel(transcript: string): Promise<string | undefined> {
  const tail = await stat(transcript)
    .then(({ size }) => readTailText(transcript, size, TAIL_BYTES))
    .catch(() => undefined)
  const records = recordsOfLines(tail?.text ?? '')
  // What Claude Code says itself, as at a limit, is "<synthetic>"; what came from another program names that one's model.
  const answers = records.filter(({ type, isSidechain }) => type === 'assistant' && isSidechain !== true)
  return answers.flatMap(({ message }) => MODEL.exec(textOrEmpty(objectOrEmpty(message).model))?.[1] ?? []).at(-1)
}

/**
 * Claude Code takes another model by itself when it is signed in by a token, because it doesn't know the account's plan. A
 * conversation that came from another account goes on with the model that it had.
 */
export async function claudeModelToKeep(
  { CLAUDE_CODE_OAUTH_TOKEN: token, ANTHROPIC_MODEL: chosen, ANTHROPIC_BASE_URL: address }: Record<string, string>,
  { sessionId, cwd }: { sessionId: string; cwd: string },
): Promise<string | undefined> {
  if (!token || chosen) return undefined
  // What the user has chosen for all conversations counts in every account.
  const config = await loadClaudeConfig().catch(() => undefined) // Claude Code says itself what is wrong in the file
  if (!config || config.model) return undefined
  const { path } = await locateClaudeSession(sessionId, { cwd })
  const served = path && (await servedClaudeModel(path))
  // Emptied for the account: the conversation was at another vendor's, whose model Claude Code would ask for again.
  return served || (path && address === '' ? 'sonnet' : undefined)
}

/**
 * The name of the model that Claude Code takes for a new conversation. Unless it is told, it resumes one with the model that
 * this had last, though the user has gone back to "авто" or left the vendor of that model. The program's own word "default"
 * passes over what the settings name. `project`: a folder whose settings count too.
 */
export async function ownClaudeModel(
  { ANTHROPIC_MODEL, CLAUDE_CONFIG_DIR }: NodeJS.ProcessEnv,
  project?: string,
): Promise<string> {
  const settings = await claudeSettingsFor(CLAUDE_CONFIG_DIR || undefined, project)
  // Emptied for an account, where the one of the settings doesn't count either.
  const named = ANTHROPIC_MODEL ?? settings.map(({ env }) => objectOrEmpty(env).ANTHROPIC_MODEL).find(Boolean)
  return textOrEmpty(named) || textOrEmpty(settings.map(({ model }) => model).find(Boolean)) || 'default'
}
