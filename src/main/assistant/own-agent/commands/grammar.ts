import { readFileSync } from 'node:fs'
import type { PlanAgent } from '#shared/assistant'
import { objectOnly, objectOrEmpty, oneOf, onlyTexts } from '#shared/base'

/** The words by which commands are understood. All lists hold lower-case words without "ё". */
export interface Grammar {
  agents: ReadonlyMap<string, PlanAgent>
  taskVerbs: readonly string[]
  /** The beginnings of words for a pane. */
  paneNouns: readonly string[]
  statusWords: readonly string[]
}

const AGENT_WORDS: Partial<Record<PlanAgent, string>> = {
  claude: 'клод, клода, клоду, клодом, claude, claude code, клод код',
  codex: 'кодекс, кодекса, кодексу, кодексом, codex, codex cli',
  shell: 'шелл, шел, shell, консоль, консольку, powershell, bash, cmd',
}

export const BASE_GRAMMAR: Grammar = {
  agents: new Map(
    Object.entries(AGENT_WORDS).flatMap(([agent, words]) =>
      words.split(', ').map((word) => [word, agent as PlanAgent] as const),
    ),
  ),
  taskVerbs: [
    'проведи',
    'сделай',
    'запусти',
    'напиши',
    'почини',
    'посмотри',
    'проверь',
    'разберись',
    'исправь',
    'добавь',
    'обнови',
    'найди',
    'изучи',
    'реализуй',
    'протестируй',
    'задеплой',
    'собери',
    'опиши',
    'отрефактори',
    'перепиши',
    'удали',
    'разложи',
    'дополни',
    'настрой',
    'объясни',
    'расскажи',
    'прочитай',
    'составь',
    'придумай',
    'подготовь',
    'поправь',
    'убери',
    'замени',
    'измени',
    'перенеси',
    'переведи',
    'сравни',
    'оцени',
    'проанализируй',
    'оптимизируй',
    'ускорь',
    'упрости',
    'продолжи',
    'доделай',
    'допиши',
    'помоги',
    'подскажи',
    'установи',
    'подключи',
    'прогони',
    'выясни',
    'узнай',
    'сверстай',
    'нарисуй',
    'построй',
    'спроектируй',
    'сгенерируй',
    'посчитай',
    'разбери',
    'закоммить',
  ],
  paneNouns: ['терминал', 'панел', 'окн', 'вкладк', 'агент'],
  statusWords: [
    'статус',
    'что происходит',
    'что делают',
    'что делают агенты',
    'кто работает',
    'доложи',
    'покажи агентов',
  ],
}

const asAgent = oneOf(['claude', 'codex', 'shell', 'custom'], undefined)

/** An empty word would be found everywhere. */
const words = (value: unknown) => onlyTexts(value).filter(Boolean)

/** The words that every user has, and those that this one has added in the file. */
export function loadGrammar(file: string): Grammar {
  let added: Record<string, unknown> | undefined
  try {
    added = objectOnly(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    // Few users have the file; one that is broken adds nothing.
  }
  if (!added) return BASE_GRAMMAR
  const agents = Object.entries(objectOrEmpty(added.agents)).flatMap(([word, value]) => {
    const agent = asAgent(value)
    return word && agent ? [[word.toLowerCase(), agent] as const] : []
  })
  return {
    agents: new Map([...BASE_GRAMMAR.agents, ...agents]),
    taskVerbs: [...BASE_GRAMMAR.taskVerbs, ...words(added.taskVerbs)],
    paneNouns: [...BASE_GRAMMAR.paneNouns, ...words(added.paneNouns)],
    statusWords: [...BASE_GRAMMAR.statusWords, ...words(added.statusWords)],
  }
}
