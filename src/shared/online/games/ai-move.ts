/** A move of a local game that an agent program is asked for. */
export interface AiMoveRequest {
  game: string
  /** The whole state, not a seat's view. */
  state: unknown
  seat: number
  /** "claude" or "codex"; for anything else the built-in bot moves. */
  engine: string
  /** The character to play, in words. */
  persona?: string
  /** Of the bot that stands in when the program fails. */
  level?: number
  model?: string
}

export interface AiMoveReply {
  move: string
  say?: string
  source: 'ai' | 'bot'
  /** Why the bot moved. */
  note?: string
}

/** The characters that an agent opponent can play. */
export const PERSONAS = [
  {
    id: 'calm',
    label: 'Спокойный',
    text: 'Спокойный и вежливый соперник, коротко комментирует ходы.',
  },
  { id: 'cocky', label: 'Дерзкий', text: 'Дерзкий соперник, шутит и подкалывает, но по-доброму.' },
  {
    id: 'coach',
    label: 'Тренер',
    text: 'Тренер: после каждого хода коротко объясняет идею, чтобы человек учился.',
  },
] as const
