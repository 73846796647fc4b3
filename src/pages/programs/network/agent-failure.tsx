import { Button, FIRST_CLICK_ONLY } from '#pages/kit/ui'
import { loginAskedBy } from '#shared/programs/harness'
import { useSignIn } from './use-sign-in.tsx'

interface AgentFailureProps {
  text: string
  /** When it was said: a later login counts for it. */
  at: number
  /** Gives the command again. */
  repeat?: (() => void) | undefined
}

/** Why an agent could not answer. When nobody is signed in to its program, the user can do so here. */
export function AgentFailure({ text, at, repeat }: AgentFailureProps) {
  const program = loginAskedBy(text)
  const [told, signIn] = useSignIn(program, text, at)
  const action = signIn ?? (repeat && { label: 'Повторить', run: repeat })
  if (!program) return text
  return (
    <>
      {told}{' '}
      {action && (
        // A command that is given twice is done twice.
        <Button kind="link" onClick={action.run} {...FIRST_CLICK_ONLY}>
          {action.label}
        </Button>
      )}
    </>
  )
}
