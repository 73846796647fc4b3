import { objectOnly, onlyObjects, text, textOnly } from '#shared/base'
import type { RtFrame } from '#shared/online/community'
import { maskSecrets, scrubPaths, scrubWorkCard, type WorkCard } from '#shared/secrets'
import { hideWrapped } from './wrapped.ts'

const LONGEST_TITLE = 80
const LONGEST_SUGGESTION = 4_000

const CSI = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g
const OSC = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)?/g
/** Characters that steer a terminal, and those that turn the direction of what is read. */
const CONTROLS = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f\u202a-\u202e\u2066-\u2069]/g

/** While a card's number is typed or streamed, a screen shows it without its last digits, which can be reckoned. */
const CARD_BEGINNING = /(?<!\d)(?:\d{4}[ -]?){3}\d{0,7}(?=[\s│┃║|]*$)/gm

/** The accounts of many computers are called so: such a name tells nothing of the user, who needs the word in his messages. */
const SHARED_NAMES = new Set(
  `root admin administrator user guest owner test ubuntu dev developer work home
  пользователь юзер администратор админ гость`.split(/\s+/),
)

type Values = Record<string, unknown>

/** Words that belong to this computer: projects' folders, the home folder, the user's name. */
export type LocalWords = () => { paths: readonly string[]; user: string }

/** A suggestion for a pane, as plain text that steers nothing. */
export function cleanSuggestion(value: unknown): string {
  return (textOnly(value) ?? '')
    .replace(/\r\n?/g, '\n')
    .replace(CSI, '')
    .replace(OSC, '')
    .replace(CONTROLS, '')
    .replaceAll('\t', '  ')
    .slice(0, LONGEST_SUGGESTION)
    .trim()
}

/**
 * On Windows, programs write a path in other ways too: with slashes, as Node.js and Git Bash do, escaped, as in JSON, or with a
 * small letter for the drive, as VS Code does.
 */
function spellingsOf(path: string): string[] {
  const [, drive, folders] = /^([A-Za-z]):(\\.+)/.exec(path) ?? []
  if (!drive || !folders) return [path]
  const slashed = folders.replaceAll('\\', '/')
  const spelled = [folders, folders.replaceAll('\\', '\\\\'), slashed]
  const drives = [drive.toUpperCase(), drive.toLowerCase()]
  return [
    ...drives.flatMap((letter) => spelled.map((each) => `${letter}:${each}`)),
    `/${drive.toLowerCase()}${slashed}`,
  ]
}

/** What hides secrets and the traces of this computer in all that leaves it. */
export function createCleaner(wordsOfComputer: LocalWords) {
  const localWords: LocalWords = () => {
    const { paths, user } = wordsOfComputer()
    return { paths: paths.flatMap(spellingsOf), user }
  }

  /** A user "art" may still write "start". */
  const hideUser = (dirty: string, user: string) => {
    if (user.length < 3 || SHARED_NAMES.has(user.toLowerCase())) return dirty
    const name = user.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    return dirty.replace(new RegExp(`(?<![\\p{L}\\p{N}_])${name}(?![\\p{L}\\p{N}_])`, 'gu'), '…')
  }

  function clean(dirty: string): string {
    const { paths, user } = localWords()
    return hideUser(scrubPaths(maskSecrets(dirty), paths), user)
  }

  const title = (value: unknown) => clean(text(value)).slice(0, LONGEST_TITLE)

  /** Titles are made of prompts, so they may hold secrets as any text. */
  function cleanCard(value: Values): WorkCard {
    const masked = (field: unknown) => (typeof field === 'string' ? clean(field) : undefined)
    const card = {
      ...value,
      project: masked(value.project),
      note: masked(value.note),
      emoji: textOnly(value.emoji),
      agents: onlyObjects(value.agents).map((agent) => ({
        kind: text(agent.kind),
        status: text(agent.status),
        title: masked(agent.title),
      })),
      layout: onlyObjects(value.layout),
      stack: Array.isArray(value.stack) ? value.stack.map((name) => clean(text(name))) : undefined,
    }
    return scrubWorkCard(card as WorkCard, localWords().paths)
  }

  const cleanPane = (pane: Values) => ({ ...pane, title: title(pane.title) })

  function cleanMessageCard(card: Values): Values {
    const work = objectOnly(card.work)
    const pane = objectOnly(card.pane)
    if (card.kind === 'work' && work) return { kind: 'work', work: cleanCard(work) }
    if (card.kind === 'pane' && pane) return { ...card, pane: cleanPane(pane) }
    return card
  }

  function cleanItem(item: Values): Values {
    const pane = objectOnly(item.pane)
    return {
      ...item,
      ...(pane?.title ? { pane: cleanPane(pane) } : undefined),
      ...(item.note ? { note: clean(text(item.note)) } : undefined),
    }
  }

  /** A page's request as it may leave. */
  function sanitize(frame: RtFrame): RtFrame {
    const sent: RtFrame = { ...frame }
    for (const field of ['text', 'about', 'note']) {
      const value = frame[field]
      if (typeof value === 'string') sent[field] = clean(value)
    }
    const [card, work, item] = [frame.card, frame.work, frame.item].map(objectOnly)
    if (card) sent.card = cleanMessageCard(card)
    if (work) sent.work = cleanCard(work)
    if (item) sent.item = cleanItem(item)
    if (frame.t === 'room.suggest') sent.text = cleanSuggestion(sent.text)
    return sent
  }

  const cleanScreen = (rows: readonly string[]) =>
    clean(hideWrapped(rows, localWords().paths).join('\n')).replace(CARD_BEGINNING, '••••')

  return { clean, sanitize, cleanScreen }
}

export type Cleaner = ReturnType<typeof createCleaner>
