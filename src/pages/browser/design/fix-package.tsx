import { useState } from 'react'
import { Button, Hint, Picker, TextArea, Toggle } from '#pages/kit/ui'
import { threadTitle, useChatSessions, useThreads } from '#pages/model/chats'

interface FixPackageProps {
  root: string
  /** The text that asks an agent for the fixes; empty until it is prepared. */
  text: string
  busy: boolean
  canPrepare: boolean
  /** A note of the selection is older than the code. */
  stale: boolean
  reviewed: boolean
  onReviewed(reviewed: boolean): void
  onPrepare(): void
  onAdded(): void
}

const NO_CHATS = 'В папке проекта ещё нет чатов. Создайте чат или скопируйте текст в окно агента'

/** Nothing is sent: the text goes into the draft of a chat that the user picks. */
export function FixPackage(props: FixPackageProps) {
  const { root, text, busy, canPrepare, stale, reviewed, onReviewed, onPrepare, onAdded } = props
  const [chatId, setChatId] = useState('')
  const threads = useThreads((state) => state.threads).filter(({ cwd }) => cwd === root)
  const options = [
    { value: '', label: 'Выберите чат' },
    ...threads.map((thread) => ({ value: thread.id, label: threadTitle(thread) })),
  ]

  function addToDraft() {
    const { drafts, setDraft } = useChatSessions.getState()
    setDraft(chatId, [drafts[chatId], text].filter(Boolean).join('\n\n'))
    onAdded()
  }

  return (
    <section>
      <h3>Пакет исправлений</h3>
      <Hint>Будет создан черновик. Автоматической отправки агенту нет.</Hint>
      {stale && (
        <Toggle
          checked={reviewed}
          onChange={onReviewed}
          label="Сравнил снимки: выбранные замечания актуальны и после изменения кода"
        />
      )}
      <Button disabled={busy || (!canPrepare && 'Сначала отметьте замечания')} onClick={onPrepare}>
        Подготовить пакет
      </Button>
      {text && (
        <>
          <TextArea rows={9} readOnly value={text} label="Текст пакета исправлений" onChange={() => {}} />
          <Picker value={chatId} options={options} onChange={setChatId} label="Чат" />
          <Button
            kind="primary"
            disabled={!chatId && (threads.length > 0 ? 'Сначала выберите чат' : NO_CHATS)}
            onClick={addToDraft}
          >
            Добавить в черновик чата
          </Button>
        </>
      )}
    </section>
  )
}
