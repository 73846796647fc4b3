import { useState } from 'react'
import { Button, Field, Picker, Row, TextArea, Toggle, tip, UNTICKED } from '#pages/kit/ui'
import { dropSent, useTypedText } from '#pages/model/chats'
import type { BrowserPaneState } from '#shared/browser'
import { togglePick } from '../agents/agent-controls.tsx'
import { pickLabel } from '../agents/pick-words.ts'
import type { Notes } from './use-notes.ts'

interface NoteFormProps {
  root: string
  state: BrowserPaneState
  notes: Notes
}

/** A new note on an element that the user has pointed at. Each picture needs its own consent. */
export function NoteForm({ root, state, notes }: NoteFormProps) {
  const { paneId, activeTabId, picks = [] } = state
  const [pickId, setPickId] = useState(picks.at(-1)?.id ?? '')
  const place = `note:${paneId}`
  const [text, setText] = useTypedText(place)
  const [agreed, setAgreed] = useState(false)
  const options = [
    { value: '', label: 'Выберите элемент' },
    ...picks.map((pick) => ({ value: pick.id, label: `${pick.id}: ${pickLabel(pick)}` })),
  ]

  async function add() {
    await yelto.designCapture({ id: crypto.randomUUID(), root, paneId, tabId: activeTabId, pickId, text })
    dropSent(place, text)
    setAgreed(false)
  }
  function change<Value>(set: (value: Value) => void) {
    return (value: Value) => {
      set(value)
      setAgreed(false)
    }
  }

  const lacking =
    (!pickId && 'Сначала укажите элемент страницы') ||
    (!text.trim() && 'Сначала напишите, что исправить') ||
    (!agreed && UNTICKED)

  return (
    <section>
      <Field label="Указанный элемент">
        <Row>
          <Picker value={pickId} options={options} onChange={change(setPickId)} label="Указанный элемент" />
          <Button icon="pick" onClick={() => togglePick(state)} {...tip('Окно уступит место странице и вернётся')}>
            Указать
          </Button>
        </Row>
      </Field>
      <Field label="Что исправить">
        <TextArea rows={3} value={text} label="Что исправить" onChange={change(setText)} />
      </Field>
      <Toggle
        checked={agreed}
        onChange={setAgreed}
        label="Сохранить локальный снимок текущей страницы (он может содержать личные данные)"
      />
      <Button kind="primary" disabled={notes.busy || lacking} onClick={() => notes.act(add)}>
        Добавить в очередь
      </Button>
    </section>
  )
}
