import type { ReactNode } from 'react'
import { EngineLogo, Icon, letterMark } from '#pages/kit/icons'
import type { DetectedEngine } from '#shared/programs/engines'

interface Card {
  id: string
  label: string
  /** The program's name, by which it may be reported too. */
  bin: string
  glyph: ReactNode
  color?: string
  /** What a pane of kind "custom" runs. */
  command: string
  /** How to get the program. */
  install: string
  kind: 'claude' | 'codex' | 'custom'
}

const custom = (id: string, label: string, glyph: ReactNode, install: string): Card => ({
  id,
  label,
  bin: id,
  glyph,
  command: id,
  install,
  kind: 'custom',
})

const icon = (name: string) => <Icon name={name} size={16} />

/** The second subscription of a user, on another computer: offered only where its launcher was found. */
export const LAPTOP = 'claude-laptop'

/** Every agent program that the application can run, in the order in which they are offered. */
const ENGINE_CARDS: readonly Card[] = [
  {
    ...custom('claude', 'Claude Code', icon('claude'), 'npm i -g @anthropic-ai/claude-code'),
    color: 'var(--claude)',
    kind: 'claude',
  },
  {
    ...custom(LAPTOP, 'Claude Pro · ноутбук', icon('claude'), 'Подключить ноутбук'),
    color: 'var(--claude)',
    command: '',
  },
  { ...custom('codex', 'Codex', icon('codex'), 'npm i -g @openai/codex'), color: 'var(--codex)', kind: 'codex' },
  custom('cursor-agent', 'Cursor Agent', <EngineLogo name="cursor" />, 'curl https://cursor.com/install -fsS | bash'),
  custom('gemini', 'Gemini CLI', <EngineLogo name="gemini" />, 'npm i -g @google/gemini-cli'),
  custom('copilot', 'GitHub Copilot', <EngineLogo name="copilot" />, 'npm i -g @github/copilot'),
  custom('grok', 'Grok Build', <EngineLogo name="grok" />, 'npm i -g @xai-official/grok'),
  custom('opencode', 'OpenCode', icon('opencode'), 'npm i -g @opencode/cli'),
  custom('aider', 'Aider', <EngineLogo name="aider" />, 'pip install aider-chat'),
  custom('amp', 'Amp', letterMark('A'), 'npm i -g @sourcegraph/amp'),
  custom('kimi', 'Kimi CLI', letterMark('K'), 'uv tool install kimi-cli'),
  custom('droid', 'Factory Droid', letterMark('D'), 'см. https://docs.factory.ai/cli'),
]

/** A card with what is known about its program on this computer. */
export interface EngineCard extends Card {
  /** Absent until the program has been looked for. */
  found?: boolean
  version?: string
  path?: string
}

/** What is known of a program, from whichever check. */
export type EngineProbe = Pick<DetectedEngine, 'id' | 'found' | 'command' | 'version' | 'path' | 'hint'>

export function mergeEngines(probes: readonly EngineProbe[] = []): EngineCard[] {
  const laptopReady = probes.some(({ id, found, command }) => id === LAPTOP && found && command)
  return ENGINE_CARDS.filter(({ id }) => id !== LAPTOP || laptopReady).map((card) => {
    const probe = probes.find(({ id }) => id === card.id || id === card.bin)
    if (!probe) return card
    const { found, version, path, command, hint } = probe
    return {
      ...card,
      command: command || card.command,
      install: (!found && hint) || card.install,
      found,
      version,
      path,
    }
  })
}

/** How to get the program; a hint of the main process is a sentence that ends with that. */
export const installText = ({ install }: EngineCard): string =>
  install.replace(/^(?:Опционально\. )?Установи [^:]+: /, '')

/** For a shell, which would stumble over a remark in brackets. Where there is no command, the brackets say where to read. */
export function installCommand(engine: EngineCard): string {
  const text = installText(engine)
  return text.startsWith('см. ') ? text : text.replace(/ \([^()]*\)$/, '')
}
