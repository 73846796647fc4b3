import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { messageOf, settledWithin } from '#shared/base'
import { AIMED_CLICKS_ONLY } from './aimed.ts'
import { Button } from './button.tsx'
import { useModalDialog } from './modal.ts'
import { Overlay } from './overlay.tsx'
import { useTurn } from './use-turn.ts'

/** Who is asked never waits longer for what belongs to the question. */
const LONGEST_WAIT_MS = 5000

export interface Question {
  /** The whole question; line breaks stay. */
  text: string
  /** What takes a while to find out: it joins the text when it comes. */
  more?: Promise<string>
  /** Why one can't agree before `more` is there; after some seconds one can without it. */
  waiting?: string
  /** What the button that agrees does, as a verb: "Удалить". */
  confirm?: string
  /** Null: there is nothing to decide, only to read. */
  cancel?: string | null
  /** Something is lost for good: the button that agrees says so by its colour. */
  danger?: boolean
}

interface QuestionDialogProps extends Question {
  onAnswer(agreed: boolean): void
}

const QuestionDialog = (props: QuestionDialogProps) => useTurn() && <OpenQuestion {...props} />

function OpenQuestion(props: QuestionDialogProps) {
  const { text, more, waiting, confirm = 'Продолжить', cancel = 'Отмена', danger, onAnswer } = props
  const element = useModalDialog(() => onAnswer(false))
  const [found, setFound] = useState('')
  const [isWaiting, setWaiting] = useState(more !== undefined && waiting !== undefined)
  useEffect(() => {
    if (!more) return
    void more.then(setFound)
    void settledWithin(more, LONGEST_WAIT_MS).then(() => setWaiting(false))
  }, [more])
  return (
    <Overlay>
      <div className="ui-backdrop">
        <div ref={element} className="ui-dialog ui-question" role="alertdialog" aria-modal="true" aria-label={text}>
          <p>{[text, found].filter(Boolean).join('\n\n')}</p>
          <footer className="ui-dialog-footer">
            {cancel !== null && (
              <Button autoFocus={danger} onClick={() => onAnswer(false)}>
                {cancel}
              </Button>
            )}
            <Button
              kind={danger ? 'danger' : 'primary'}
              autoFocus={!danger}
              disabled={isWaiting && waiting}
              onClick={() => onAnswer(true)}
              {...AIMED_CLICKS_ONLY}
            >
              {confirm}
            </Button>
          </footer>
        </div>
      </div>
    </Overlay>
  )
}

/** Asks before something that can't be undone, from a view or from a store; needs no place in the page. */
export function askUser(question: Question): Promise<boolean> {
  return new Promise((resolve) => {
    const root = createRoot(document.createElement('div'))
    const answer = (agreed: boolean) => {
      root.unmount()
      resolve(agreed)
    }
    root.render(<QuestionDialog {...question} onAnswer={answer} />)
  })
}

/** Says why something that the user asked for did not happen. */
export const tellUser = (text: string): Promise<boolean> => askUser({ text, confirm: 'Закрыть', cancel: null })

/** The same for what was refused: `save().catch(tellWhy('Не сохранено'))`. */
export const tellWhy =
  (what: string) =>
  (failure: unknown): undefined => {
    void tellUser(`${what}: ${messageOf(failure)}`)
  }
