import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignObject, yeltoPath } from '#main/base/platform'
import { type Clock, pause } from '#main/base/timing'
import type { Terminals } from '#main/programs/terminals'
import { objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import { readJsonSync, writeJsonAtomicSync } from '#shared/platform'
import { paneHarness } from '../pane-harness.ts'
import { type OpencodeNames, opencodeNames } from '../screens/opencode.ts'

/** The program writes the list of its last models a moment after it shows the choice. */
const READ_DELAY_MS = 500
/** Where the program's plans are made, nothing is changed. */
const AGENTS = ['build', 'plan']

/** What was chosen in a pane's OpenCode for its next prompt. */
export interface OpencodeChoice {
  agent?: string
  /** provider and model, as the program names them together */
  model?: string
  /** how much the model is to think; none for its default */
  variant?: string
}

const choicesFile = () => yeltoPath('opencode-choices.json')

function savedChoices(): Record<string, unknown> {
  try {
    return { ...objectOrEmpty(readJsonSync(choicesFile())) }
  } catch {
    return {} // a damaged file holds none
  }
}

/** The choice that the pane's next program has to be told, because no turn was made with it. */
export function opencodeChoiceOf(paneId: string): OpencodeChoice | undefined {
  const { agent, model, variant } = objectOrEmpty(savedChoices()[paneId])
  const known = {
    agent: AGENTS.find((each) => each === agent),
    model: textOrEmpty(model),
    variant: textOrEmpty(variant),
  }
  const isModel = /^[\w.-]+\/[\w./:@-]+$/.test(known.model)
  const choice = {
    ...(known.agent && { agent: known.agent }),
    ...(isModel && { model: known.model }),
    ...(isModel && known.variant && { variant: known.variant }),
  }
  return Object.keys(choice).length > 0 ? choice : undefined
}

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '')

/** The box shows only the model's title; the list of those that were chosen, or got a variant, has its id. */
export function modelShown(shown: string, list: unknown): string | undefined {
  const { recent, variant } = objectOrEmpty(list)
  const known = [
    ...onlyObjects(recent).map(({ providerID, modelID }) => ({
      provider: textOrEmpty(providerID),
      model: textOrEmpty(modelID),
    })),
    ...Object.keys(objectOrEmpty(variant)).map((id) => {
      const [provider = '', ...model] = id.split('/')
      return { provider, model: model.join('/') }
    }),
  ]
  const nameOf = (model: string) =>
    plain(
      model
        .split('/')
        .at(-1)!
        .replace(/-\d{8}$/, ''),
    )
  const named = known.filter(({ model }) => nameOf(model) !== '' && plain(shown).startsWith(nameOf(model)))
  // "GPT-5 Codex" also begins like "gpt-5".
  const [found] = named.sort((one, other) => nameOf(other.model).length - nameOf(one.model).length)
  return found && `${found.provider}/${found.model}`
}

/** The program keeps it for each model. */
function variantOf(model: string, list: Record<string, unknown> | undefined): string | undefined {
  const variant = textOrEmpty(objectOrEmpty(list?.variant)[model])
  return variant && variant !== 'default' ? variant : undefined
}

function lastModels(): Promise<Record<string, unknown> | undefined> {
  const folder = process.env.XDG_STATE_HOME || join(homedir(), '.local/state')
  return readForeignObject(join(folder, 'opencode/model.json'))
}

/**
 * OpenCode keeps the agent and the model of a session only with the next prompt. What was chosen since the last one is
 * written down here, for the case that the program ends before.
 */
export function createOpencodeChoices({ clock, terminals }: { clock: Clock; terminals: OpencodeTerminals }) {
  const choices = new Map(Object.entries(savedChoices()))
  const shown = new Map<string, OpencodeNames>()
  /** panes in which the human has pressed a key since their programs started */
  const touched = new Set<string>()

  function keep(paneId: string, choice: OpencodeChoice | undefined) {
    if (!choice && !choices.has(paneId)) return
    if (choice) choices.set(paneId, choice)
    else choices.delete(paneId)
    writeJsonAtomicSync(choicesFile(), Object.fromEntries(choices), { backup: false, flush: false })
  }

  async function note(paneId: string, names: OpencodeNames) {
    await pause(clock, READ_DELAY_MS)
    const list = await lastModels()
    const model = modelShown(names.model, list)
    const variant = model && variantOf(model, list)
    if (shown.get(paneId) !== names) return
    const agent = names.agent.toLowerCase()
    keep(paneId, { ...(AGENTS.includes(agent) && { agent }), ...(model && { model }), ...(variant && { variant }) })
  }

  terminals.mirror.on('screen', (paneId, rows, live) => {
    const names = live && paneHarness(paneId) === 'opencode' && opencodeNames(rows)
    const before = shown.get(paneId)
    if (!names || (before?.agent === names.agent && before.model === names.model)) return
    shown.set(paneId, names)
    if (before && touched.has(paneId)) {
      note(paneId, names).catch((error) => console.warn('[opencode] выбор в программе не записан:', error))
    }
  })
  const forget = (paneId: string) => {
    shown.delete(paneId)
    touched.delete(paneId)
  }
  terminals.on('input', (paneId) => touched.add(paneId))
  terminals.on('spawned', ({ options }) => forget(options.paneId))
  terminals.on('exited', ({ paneId }) => forget(paneId))
  terminals.on('removed', (paneId) => keep(paneId, undefined))

  return {
    /** From here on the program's session knows them. */
    turnBegan(paneId: string): void {
      const names = shown.get(paneId)
      // What is still being looked up belongs to this turn.
      if (names) shown.set(paneId, { ...names })
      keep(paneId, undefined)
    },
  }
}

type OpencodeTerminals = Pick<Terminals, 'on'> & { mirror: Pick<Terminals['mirror'], 'on'> }
