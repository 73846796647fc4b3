import { cut } from '#shared/base'
import type { AgentAccess, ChatEngineId, ChatKind } from '#shared/programs/chats'
import type { AgentCard, AgentContext, MemoryNote } from './teammate.ts'

/** What a note's heading costs. */
const NOTE_TOKENS = 4
/** Less than this says nothing. */
const SHORTEST_CUT_TOKENS = 200
const CHARACTERS_PER_TOKEN = 3
/** Characters. An agent may have made hundreds of notes. */
const LEFT_OUT_NAMES = 2000

export function estimateTokens(text: string): number {
  const other = text.replace(/[\u0400-\u04ff]/g, '').length
  return Math.ceil(other / 4 + (text.length - other) / 2.5)
}

/** The first notes that fit, the last of them perhaps cut. */
export function fitMemory(notes: readonly MemoryNote[], budgetTokens: number): MemoryNote[] {
  const fitted: MemoryNote[] = []
  let left = budgetTokens
  for (const { name, text } of notes) {
    const cost = estimateTokens(text) + estimateTokens(name) + NOTE_TOKENS
    if (cost > left) {
      const beginning = text.slice(0, Math.max(0, left * CHARACTERS_PER_TOKEN - name.length))
      if (left >= SHORTEST_CUT_TOKENS) fitted.push({ name, text: `${beginning.trimEnd()}\n…` })
      break
    }
    fitted.push({ name, text })
    left -= cost
  }
  return fitted
}

/** The names of the notes that found no room in `fitted`, or not all of them. */
export function namesLeftOut(notes: readonly MemoryNote[], fitted: readonly MemoryNote[]): string {
  const names = notes.filter(({ text }, at) => fitted[at]?.text !== text).map(({ name }) => name)
  // The newest come first, and what the user has said once and for all is among the oldest.
  return cut(names.toReversed().join(', '), LEFT_OUT_NAMES)
}

const COPIES =
  'Агенты из терминалов работают в своих копиях проекта: просят посмотреть или продолжить их работу, а здесь её нет — найди её через git worktree list.'

const ROLES: Record<ChatKind, string> = {
  agent:
    'Ты — постоянный участник команды со своей папкой, памятью и скиллами (ниже). Веди себя как коллега, помнящий контекст между беседами.',
  thread: `Это тред поверх папки проекта: рабочая папка ниже, изменения человек видит в панели «Изменения». ${COPIES}`,
}

/** Only Claude Code has tools of these names. */
const toolOf = (engine: ChatEngineId, name: string) => (engine === 'claude' ? ` (инструмент ${name})` : '')

/** No switch takes this tool from the newest models of Codex, which then soon go on with an answer of their own. */
const howToAsk = ({ engine }: SystemPromptInput): string =>
  engine === 'codex'
    ? 'заверши ход вопросом с вариантами (send_message_to_user_async не подходит: пока ход идёт, человек ответить не может)'
    : `спроси с вариантами${toolOf(engine, 'AskUserQuestion')}`

function planRule({ engine, readOnly, agent }: SystemPromptInput): string | false {
  // An analysis answers what it was asked, and has no tool for plans.
  if (readOnly) return false
  // Such a teammate is always in the plan mode, whatever it is asked.
  if (agent?.access === 'read') return 'Отвечай текстом. План составляй, только когда просят что-то изменить.'
  return `В режиме плана заверши ход готовым планом${toolOf(engine, 'ExitPlanMode')}; человек либо одобрит его, либо вернёт замечания.`
}

/** Claude Code ends a command after two minutes where the agent names no other time. */
const awaitedRule = ({ engine, readOnly, isAwaited }: SystemPromptInput): string | false =>
  Boolean(isAwaited && !readOnly) &&
  `Твой результат забирают сразу после хода: того, что ты оставил работать, никто не дождётся. Поэтому обучения, пересчёта и другого долгого дождись в самом ходе, сколько бы часов оно ни шло${engine === 'codex' ? '' : ' (время задай в timeout команды)'}.`

/** What Codex has begun in the background ends with the command, or at the latest with the program. */
const serviceRule = ({ engine, agent, keepsServices }: SystemPromptInput): string | false =>
  Boolean(keepsServices) &&
  engine === 'codex' &&
  agent?.access !== 'read' &&
  'Бот, сайт или другой сервис, который нужен человеку и после хода, запускай в отдельной сессии (setsid nohup): иначе он завершится вместе с командой.'

/** Codex tells its models that an application draws diagrams, and Claude Code has its own name files by plain paths. */
const SHOWN =
  'Чат показывает Markdown, но не рисует Mermaid, другие диаграммы и визуализации: человек увидит только их код. Вместо них дай таблицу или список; схему, о которой просят, сохрани файлом, если тебе можно создавать файлы. Файл, который человеку нужно открыть, назови ссылкой с полным путём в угловых скобках: [Смета.xlsx](</полный/путь/Смета за май.xlsx>).'

const appRules = (input: SystemPromptInput) => [
  'Ты работаешь внутри приложения YeltoCode: беседа идёт не в терминале, а в чате — человек видит твои реплики, вызовы инструментов и запросы разрешений карточками.',
  'Отвечай на языке человека. Пиши коротко и по делу; без приветствий и без пересказа того, что уже видно в ленте.',
  SHOWN,
  `Если чего-то не хватает для решения — ${howToAsk(input)}, а не догадывайся.`,
  planRule(input),
  awaitedRule(input),
  serviceRule(input),
  ROLES[input.kind],
]

const ACCESS_TEXT: Record<AgentAccess, string> = {
  read: 'Доступ к файлам: только чтение. Ничего не изменяй и не запускай команд, меняющих файлы.',
  edits:
    'Доступ к файлам: правки разрешены в твоей домашней папке и в перечисленных местах; за пределы — только с явного разрешения человека.',
  full: 'Доступ к файлам: полный.',
}

const aboutAgent = ({ name, brief, access, home, places, writeSkills, canMessageAgents }: AgentCard) => [
  `Тебя зовут ${name}.`,
  brief.trim(),
  ACCESS_TEXT[access],
  `Домашняя папка: ${home}`,
  places.length > 0 && `Другие твои места: ${places.join(', ')}. ${COPIES}`,
  access !== 'read' &&
    writeSkills &&
    `Нашёл повторяемую процедуру — сохрани её скиллом: папка ${home}/skills/<slug>/SKILL.md (slug — строчные латинские буквы, цифры и дефис) с шапкой (name, description) и инструкцией.`,
  canMessageAgents &&
    'Ты можешь писать другим агентам команды (инструмент agent_message), когда задача явно для них. На сообщение от агента отвечай финальным текстом своего хода, а не новым agent_message: благодарности и подтверждения не пересылай.',
  access !== 'read' &&
    `Память: важное для будущих бесед записывай заметками в ${home}/memory/<имя>.md — коротко, одно наблюдение на файл.`,
]

/** A note as it stands in a prompt. */
export const noteText = ({ name, text }: MemoryNote): string => `## ${name}\n${text.trim()}`

const section = (heading: string, lines: (string | false)[]) => (lines.length > 0 ? [`\n# ${heading}`, ...lines] : [])

interface SystemPromptInput extends Partial<AgentContext> {
  kind: ChatKind
  engine: ChatEngineId
  readOnly?: boolean
  /** See `isAwaited`. */
  isAwaited?: boolean
  /** It is a run of a routine, which may look after a bot or site of the user's. */
  keepsServices?: boolean
  cwd: string
  /** The date; empty for none. */
  today?: string
  workspaceName?: string
  /** What is to be said of the project's notes. */
  projectNotes?: string
  /** See `namesLeftOut`. */
  notesLeftOut?: string
}

export function buildSystemPrompt(input: SystemPromptInput): string {
  const { kind, cwd, workspaceName, projectNotes, agent, memory = [], notesLeftOut, skills = [] } = input
  const { today = new Date().toLocaleDateString('sv') } = input
  const notes = memory.map(noteText)
  if (agent && notesLeftOut) {
    notes.push(
      `Заметки, которые не поместились сюда целиком: ${notesLeftOut}. Они в ${agent.home}/memory: прочитай те, что могут касаться дела, прежде чем действовать или решить, что чего-то не знаешь.`,
    )
  }
  const skillLines = skills.map(({ name, description }) => `- ${name}: ${description}`)
  if (agent && skills.length > 0) {
    // No program looks for skills there, and its own tool for them knows none of these.
    skillLines.push(
      `Сами они не загружаются: прежде чем применить скилл, прочитай его SKILL.md в ${agent.home}/skills.`,
    )
  }
  const lines = [
    ...appRules(input),
    `${today && `Сегодня ${today}. `}Рабочая папка: ${cwd}`,
    kind === 'thread' && workspaceName && `Проект: ${workspaceName}`,
    projectNotes,
    ...section('О тебе', agent ? aboutAgent(agent) : []),
    ...section('Память', notes),
    ...section('Твои скиллы', skillLines),
  ]
  return `${lines.filter(Boolean).join('\n')}\n`
}
