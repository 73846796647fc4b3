import { createContext, use } from 'react'
import { Notice, useClock } from '#pages/kit/ui'
import { fmtReset } from '#pages/programs/limits'
import type { ChatEngineId, ChatTurn } from '#shared/programs/chats'
import { programCan, RESUME_TEXT } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'
import { sendBeside } from '../screens/implement-plan.ts'
import { useSignIn } from '../use-sign-in.tsx'

/** The chat of a transcript as long as it takes messages. */
export const OpenChat = createContext<{ id: string; engine: ChatEngineId } | undefined>(undefined)

const MINUTE_MS = 60_000

/** Until a limit ends. After that it says nothing: the turn may be from last week. */
function TimeLeft({ resetsAt }: { resetsAt: number }) {
  const now = useClock(MINUTE_MS)
  return resetsAt > now && ` · ${fmtReset(resetsAt, now)}`
}

/** Why the last turn has failed, and what the user can do about it. */
export function Failed({ turn, last }: { turn: ChatTurn; last: boolean }) {
  const chat = use(OpenChat)
  const { error = 'Ход завершился ошибкой', failure, user } = turn
  const attachments = user.attachments?.map(({ path }) => path)
  const provider = failure?.kind === 'login' && programCan(chat?.engine, 'accounts') ? chat?.engine : undefined
  const [signIn, signInAction] = useSignIn(provider as AccountProvider | undefined, error, turn.endedAt)
  const repeat = chat &&
    (user.text || attachments) && {
      label: 'Повторить',
      run: () => sendBeside(chat.id, user.text, { attachments }),
    }
  const action = (provider && signInAction) || repeat || undefined
  return (
    <Notice kind={provider && signIn !== error ? 'info' : 'fail'} action={last ? action : undefined}>
      {provider ? signIn : error}
      {failure?.resetsAt !== undefined && failure.resetsAt > Date.now() && <TimeLeft resetsAt={failure.resetsAt} />}
    </Notice>
  )
}

/** The application went in the middle of the last turn. */
export function Interrupted() {
  const chat = use(OpenChat)
  const action = chat && { label: 'Продолжить', run: () => sendBeside(chat.id, RESUME_TEXT) }
  return <Notice action={action}>Работа прервалась</Notice>
}
