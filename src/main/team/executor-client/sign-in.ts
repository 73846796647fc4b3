import { join } from 'node:path'
import { claudeHome, codexConfig, readForeignObject } from '#main/base/platform'
import { objectOrEmpty, onlyObjects, onlyTexts } from '#shared/base'
import type { ChatEngineId } from '#shared/programs/chats'

// The user may have signed in to an agent program by variables. Those are the program's own, and they alone go with it into
// the background: whatever else he has exported may be the key of another service.

type Environment = Readonly<Record<string, string>>
type IsWanted = (name: string) => boolean

/** Claude Code pays by a cloud's account only where it is told to, and needs that account's keys then. */
const CLOUDS = [
  ['CLAUDE_CODE_USE_BEDROCK', /^AWS_/],
  ['CLAUDE_CODE_USE_VERTEX', /^(?:GOOGLE|GCLOUD|CLOUD_ML|VERTEX)_/],
] as const

async function ofClaude(exported: Environment): Promise<IsWanted> {
  const settings = await readForeignObject(join(claudeHome(), 'settings.json'))
  const env: Record<string, unknown> = { ...exported, ...objectOrEmpty(settings?.env) }
  const clouds = CLOUDS.filter(([flag]) => /^(?:1|true|yes|on)$/i.test(String(env[flag])))
  const patterns = [/^(?:ANTHROPIC|CLAUDE)_/, ...clouds.map(([, keys]) => keys)]
  return (name) => patterns.some((pattern) => pattern.test(name))
}

/** The variables from which Codex takes the keys of the model services in the user's own settings. */
const keysOfCodex = (): string[] =>
  onlyObjects(Object.values(objectOrEmpty(codexConfig().model_providers))).flatMap((provider) =>
    onlyTexts([provider.env_key, ...Object.values(objectOrEmpty(provider.env_http_headers))]),
  )

const OF_PROGRAM: Readonly<Record<ChatEngineId, (exported: Environment) => Promise<IsWanted>>> = {
  claude: ofClaude,
  async codex() {
    const keys = keysOfCodex()
    return (name) => /^(?:OPENAI|CODEX)_/.test(name) || keys.includes(name)
  },
  // It pays by the connection that the user has set up here, as in every chat.
  opencode: async () => (name) => name.startsWith('OPENCODE_DISABLE_'),
}

/** Which of the exported variables belong to the program. */
export const variablesOfProgram = (engine: ChatEngineId, exported: Environment): Promise<IsWanted> =>
  OF_PROGRAM[engine](exported)
