import { useState } from 'react'
import { askUser, Button, Dialog, Hint } from '#pages/kit/ui'
import type { DesignNote } from '#shared/browser'
import type { PaneToolProps } from '../tool-props.ts'
import { FixPackage } from './fix-package.tsx'
import { NoteForm } from './note-form.tsx'
import { NoteItem } from './note-item.tsx'
import { useNotes } from './use-notes.ts'
import '../tool-columns.css'
import './design.css'

const Picture = ({ heading, alt, src }: { heading: string; alt: string; src: string }) => (
  <figure>
    <figcaption>{heading}</figcaption>
    <img src={src} alt={alt} />
  </figure>
)

/** A queue of what the user wants changed on the pages that his project builds. */
export function DesignReview({ state, root, onClose }: PaneToolProps) {
  const { paneId, activeTabId } = state
  const notes = useNotes(root)
  const [chosen, setChosen] = useState<string[]>([])
  const [reviewed, setReviewed] = useState(false)
  const [pictures, setPictures] = useState<{ before: string; after?: string }>()
  const [text, setText] = useState('')

  function choose(id: string, on: boolean) {
    setChosen((ids) => (on ? [...ids, id] : ids.filter((other) => other !== id)))
    setReviewed(false)
    setText('')
  }
  async function show(id: string, hasAfter: boolean) {
    const before = await yelto.designImage(root, id, false)
    const after = hasAfter ? await yelto.designImage(root, id, true) : undefined
    setPictures(before ? { before, after } : undefined)
  }
  async function compare(id: string) {
    await yelto.designCompare(root, id, paneId, activeTabId)
    await show(id, true)
  }
  async function resolve({ id, resolvedAt }: DesignNote) {
    await yelto.designResolve(root, id, !resolvedAt)
    choose(id, false)
  }
  async function remove(id: string) {
    const question = { text: 'Удалить замечание вместе со снимками?', confirm: 'Удалить', danger: true }
    if (!(await askUser(question))) return
    await notes.act(async () => {
      await yelto.designRemove(root, [id])
      choose(id, false)
      setPictures(undefined)
    })
  }

  // The dialog lies over the page on which the user points.
  if (state.picking) return null
  return (
    <Dialog title="Визуальные замечания" className="design-review" width={1040} sticky onClose={onClose}>
      <Hint>
        Проект: {root}. Укажите элемент прицелом в браузере. Замечание привязывается к текущему Git-состоянию; сведения
        о компоненте проверяются по локальному файлу.
      </Hint>
      <div className="tool-columns">
        <div>
          <NoteForm root={root} state={state} notes={notes} />
          <Button disabled={notes.busy} onClick={() => notes.act(() => {})}>
            Обновить состояние замечаний
          </Button>
          <ul>
            {notes.list.map((note) => (
              <NoteItem
                key={note.id}
                note={note}
                chosen={chosen.includes(note.id)}
                busy={notes.busy}
                onChoose={(on) => choose(note.id, on)}
                onShow={() => notes.act(() => show(note.id, note.after !== undefined))}
                onCompare={() => notes.act(() => compare(note.id))}
                onResolve={() => notes.act(() => resolve(note))}
                onRemove={() => remove(note.id)}
              />
            ))}
          </ul>
        </div>
        <div>
          {pictures && <Picture heading="До" alt="До изменений" src={pictures.before} />}
          {pictures?.after && <Picture heading="После" alt="После изменений" src={pictures.after} />}
          <FixPackage
            root={root}
            text={text}
            reviewed={reviewed}
            busy={notes.busy}
            canPrepare={chosen.length > 0}
            stale={notes.list.some(({ id, stale }) => stale && chosen.includes(id))}
            onReviewed={setReviewed}
            onPrepare={() => notes.act(async () => setText((await yelto.designFeedback(root, chosen, reviewed)) ?? ''))}
            onAdded={() => notes.tell('Добавлено в черновик выбранного чата. Сообщение не отправлено.')}
          />
        </div>
      </div>
      {notes.message && <p role="status">{notes.message}</p>}
    </Dialog>
  )
}
