import { createContext, use } from 'react'
import { Notice, useClock, useRunner } from '#pages/kit/ui'
import { fmtReset } from '#pages/programs/limits'
import { useSignIn } from '#pages/programs/network'
import type { AttachmentRef, ChatEngineId, ChatTurn } from '#shared/programs/chats'
import { programCan, RESUME_TEXT } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'
import { withoutRules } from '#shared/team/tasks'
import { sendBeside } from '../screens/implement-plan.ts'

/** The chat of a transcript as long as it takes messages. */
export const OpenChat = createContext<{ id: string; engine: ChatEngineId } | undefined>(undefined)

const MINUTE_MS = 60_000

/** Until a limit ends. After that it says nothing: the turn may be from last week. */
function TimeLeft({ resetsAt }: { resetsAt: number }) {
  const now = useClock(MINUTE_MS)
  return resetsAt > now && ` · ${fmtReset(resetsAt, now)}`
}

/** The agent is to work on the user's own files. Of those that are gone there is a copy. */
const filesOf = (attachments: readonly AttachmentRef[]): Promise<string[]> =>
  Promise.all(
    attachments.map(async ({ path, source }) => {
      if (!source) return path
      const found = await yelto.pathResolve(source, '').catch(() => undefined)
      return found?.exists ? source : path
    }),
  )

const goOn = (chat?: { id: string }) => chat && { label: 'Продолжить', run: () => sendBeside(chat.id, RESUME_TEXT) }

/** Why the last turn has failed, and what the user can do about it. */
export function Failed({ turn, last }: { turn: ChatTurn; last: boolean }) {
  const chat = use(OpenChat)
  const { run } = useRunner()
  const { error = 'Ход завершился ошибкой', failure, user, items } = turn
  const { attachments = [] } = user
  const { text } = withoutRules(user.text)
  const provider = failure?.kind === 'login' && programCan(chat?.engine, 'accounts') ? chat?.engine : undefined
  const [signIn, signInAction] = useSignIn(provider as AccountProvider | undefined, error, turn.endedAt)
  const repeat = chat &&
    (text || attachments.length > 0) && {
      label: 'Повторить',
      // A double click sends it once, though its files are looked for first.
      run: () => void run(async () => sendBeside(chat.id, text, { attachments: await filesOf(attachments) })),
    }
  // Asked again, the agent could do a second time what it has done already, such as a release.
  const hasWorked = items.some(({ kind }) => kind === 'tool')
  const action = (provider && signInAction) || (hasWorked ? goOn(chat) : repeat) || undefined
  return (
    <Notice kind={provider && signIn !== error ? 'info' : 'fail'} action={last ? action : undefined}>
      {provider ? signIn : error}
      {failure?.resetsAt !== undefined && failure.resetsAt > Date.now() && <TimeLeft resetsAt={failure.resetsAt} />}
    </Notice>
  )
}

/** The application went in the middle of the last turn. */
export function Interrupted() {
  return <Notice action={goOn(use(OpenChat))}>Работа прервалась</Notice>
}
