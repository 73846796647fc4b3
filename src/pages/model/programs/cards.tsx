import type { ReactNode } from 'react'
import { EngineLogo, Icon, isLogo, letterMark } from '#pages/kit/icons'
import { PANE_KINDS } from '#pages/model/panes'
import type { DetectedEngine, InstallStep } from '#shared/programs/engines'
import { HARNESS_CAPS, type HarnessId, KNOWN_PROGRAMS, type ProgramWith, programCan } from '#shared/programs/harness'

interface Card {
  id: string
  label: string
  glyph: ReactNode
  color?: string
  /** What a pane of kind "custom" runs. */
  command: string
  kind: ProgramWith<'ownKind'> | 'custom'
}

/** The second subscription of a user, on another computer: offered only where its launcher was found. */
export const LAPTOP = 'claude-laptop'

const LAPTOP_CARD: Card = {
  id: LAPTOP,
  label: 'Claude Pro · ноутбук',
  glyph: <Icon name="claude" size={16} />,
  color: 'var(--claude)',
  command: '',
  kind: 'custom',
}

function cardOf(id: HarnessId): Card {
  const { label, product = label, icon, mark } = HARNESS_CAPS[id]
  const glyph =
    icon !== 'prompt' ? <Icon name={icon} size={16} /> : isLogo(id) ? <EngineLogo name={id} /> : letterMark(mark)
  const card = { id, label: product, glyph, command: id }
  return programCan(id, 'ownKind') ? { ...card, color: PANE_KINDS[id].color, kind: id } : { ...card, kind: 'custom' }
}

/** Every agent program that the application can run, in the order in which they are offered. */
const ENGINE_CARDS: readonly Card[] = KNOWN_PROGRAMS.map(cardOf).toSpliced(1, 0, LAPTOP_CARD)

/** A card with what is known about its program on this computer. */
export interface EngineCard extends Card {
  /** Absent until the program has been looked for. */
  found?: boolean
  version?: string
  path?: string
  /** How to get the program, when it is missing. */
  install?: InstallStep
}

/** What is known of a program, from whichever check. */
export type EngineProbe = Pick<DetectedEngine, 'id' | 'found' | 'command' | 'version' | 'path' | 'install'>

export function mergeEngines(probes: readonly EngineProbe[] = []): EngineCard[] {
  const laptopReady = probes.some(({ id, found, command }) => id === LAPTOP && found && command)
  return ENGINE_CARDS.filter(({ id }) => id !== LAPTOP || laptopReady).map((card) => {
    const probe = probes.find(({ id }) => id === card.id)
    if (!probe) return card
    const { found, version, path, command, install } = probe
    return {
      ...card,
      command: command || card.command,
      found,
      version,
      path,
      install,
    }
  })
}
