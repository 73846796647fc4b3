import { type ChatEvent, type ChatQuestion, capHeadTail, heardAnswer } from '#shared/programs/chats'
import { TASK_MODES, taskIsReadOnly } from './modes.ts'
import { withoutRules } from './rules.ts'
import { type TaskRecord, unheardIn } from './task.ts'

type Agreeing = Pick<TaskRecord, 'mode' | 'instruction' | 'agreed' | 'result' | 'order'>

/** The plan and the talk about it have as much each. What is left out of a longer talk is its middle. */
const MOST_TEXT = 30_000
/** The latest counts most. There is room for a long plan with a long talk, and a message that the agent has not got yet. */
const MOST_AGREED = 65_000

/** The questions with what the user answered. His hidden answers are for the program alone that asked. */
const answered = (questions: readonly ChatQuestion[], answers: Record<string, string | string[]>) =>
  questions.flatMap((asked) => {
    const answer = asked.secret ? '' : heardAnswer(asked, answers[asked.id]).join(', ')
    return answer ? [`- ${asked.question} ${answer}`] : []
  })

/** What the user has written to the agent, besides the task itself and what earlier modes have settled. */
function messageIn({ mode, instruction, agreed }: Agreeing, { text: prompt, source }: ChatEvent<'turn.start'>): string {
  // Where there are checks, most of what the agent is sent says why one has failed.
  if (source || !taskIsReadOnly(mode)) return ''
  let { text } = withoutRules(prompt)
  for (const known of [instruction, agreed]) {
    if (known && `${text}\n\n`.startsWith(`${known}\n\n`)) text = text.slice(known.length).trimStart()
  }
  return text
}

/** What the user and the agent have settled in a chat: his answers, the last plan, and their talk. */
function agreementIn(task: Agreeing, events: readonly ChatEvent[]): string {
  const asked = new Map<string, ChatQuestion[]>()
  const answers: string[] = []
  // The chat itself may have been lost since.
  const hasAnswer = events.some((event) => event.type === 'turn.end' && event.text)
  const talk = [{ by: 'Агент', text: hasAnswer ? '' : task.result }]
  let plan = ''
  for (const event of events) {
    if (event.type === 'permission.request') {
      asked.set(event.requestId, event.questions ?? [])
      plan = event.plan || plan
    } else if (event.type === 'permission.resolved') {
      answers.push(...answered(asked.get(event.requestId) ?? [], event.decision.answers ?? {}))
    } else if (event.type === 'plan.revision') plan = event.text
    else if (event.type === 'turn.start') talk.push({ by: 'Пользователь', text: messageIn(task, event) })
    else if (event.type === 'turn.end') talk.push({ by: 'Агент', text: event.text })
  }
  const parts = [
    answers.length > 0 && `Ответы пользователя:\n${answers.join('\n')}`,
    plan && `План:\n${plan}`,
    talk.flatMap(({ by, text }) => (text && text !== plan ? `${by}:\n${text}` : [])).join('\n\n'),
  ].flatMap((part) => (part ? capHeadTail(part, MOST_TEXT) : []))
  const { label } = TASK_MODES[task.mode]
  return parts.length > 0 ? `Итог режима «${label}»:\n${parts.join('\n\n')}` : ''
}

/** What the agent of a task's next mode gets besides its instruction. `events` are those of the present mode's chat. */
export function agreedIn(task: Agreeing, events: readonly ChatEvent[]): string {
  const unheard = unheardIn(task)
  const written = unheard && `Сообщение пользователя, которого агент ещё не получил:\n${unheard}`
  return [task.agreed, agreementIn(task, events), written].filter(Boolean).join('\n\n').slice(-MOST_AGREED)
}
