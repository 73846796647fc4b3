import { type ChatEvent, type ChatQuestion, heardAnswer } from '#shared/programs/chats'
import { TASK_MODES, type TaskMode } from './modes.ts'
import { type TaskRecord, unheardIn } from './task.ts'

const MOST_TEXT = 30_000
/** The latest counts most. */
const MOST_AGREED = 60_000

/** The questions with what the user answered. His hidden answers are for the program alone that asked. */
const answered = (questions: readonly ChatQuestion[], answers: Record<string, string | string[]>) =>
  questions.flatMap((asked) => {
    const answer = asked.secret ? '' : heardAnswer(asked, answers[asked.id]).join(', ')
    return answer ? [`- ${asked.question} ${answer}`] : []
  })

/** What the user and the agent have settled in a chat: his answers, the last plan, and the agent's last word. */
function agreementIn(mode: TaskMode, events: readonly ChatEvent[]): string {
  const asked = new Map<string, ChatQuestion[]>()
  const answers: string[] = []
  let plan = ''
  let result = ''
  for (const event of events) {
    if (event.type === 'permission.request') {
      asked.set(event.requestId, event.questions ?? [])
      plan = event.plan || plan
    } else if (event.type === 'permission.resolved') {
      answers.push(...answered(asked.get(event.requestId) ?? [], event.decision.answers ?? {}))
    } else if (event.type === 'plan.revision') plan = event.text
    else if (event.type === 'turn.end') result = event.text || result
  }
  const parts = [
    answers.length > 0 && `Ответы пользователя:\n${answers.join('\n')}`,
    plan && `План:\n${plan}`,
    result !== plan && result,
  ].filter(Boolean)
  return parts.length > 0 ? `Итог режима «${TASK_MODES[mode].label}»:\n${parts.join('\n\n')}`.slice(0, MOST_TEXT) : ''
}

/** What the agent of a task's next mode gets besides its instruction. `events` are those of the present mode's chat. */
export function agreedIn(
  task: Pick<TaskRecord, 'mode' | 'agreed' | 'result' | 'order'>,
  events: readonly ChatEvent[],
): string {
  const { mode, agreed, result } = task
  const unheard = unheardIn(task)
  const written = unheard && `Сообщение пользователя, которого агент ещё не получил:\n${unheard}`
  return [agreed, agreementIn(mode, events) || result, written].filter(Boolean).join('\n\n').slice(-MOST_AGREED)
}
