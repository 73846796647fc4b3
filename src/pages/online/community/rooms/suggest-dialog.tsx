import { useEffect, useState } from 'react'
import { Button, Dialog, Hint, Notice, TextArea, useRunner } from '#pages/kit/ui'
import { typedIn, useTypedText } from '#pages/model/chats'
import { rt } from '#pages/model/community'
import type { RoomItem } from '#shared/online/community'
import { draftOf, withoutSent } from '../composer/drafts.ts'

const LONGEST_TEXT = 4_000
/** Long enough to read that it was sent. */
const CLOSE_MS = 900

interface Props {
  room: string
  item: RoomItem
  onClose(): void
}

export function SuggestDialog({ room, item, onClose }: Props) {
  const place = `${draftOf(room)}:${item.id}`
  const [text, setText] = useTypedText(place)
  const [isSent, setSent] = useState(false)
  const { busy, message, run } = useRunner()

  // biome-ignore lint/correctness/useExhaustiveDependencies: the dialog closes once
  useEffect(() => {
    if (!isSent) return
    const timer = setTimeout(onClose, CLOSE_MS)
    return () => clearTimeout(timer)
  }, [isSent])

  const suggest = () =>
    run(async () => {
      await rt({ t: 'room.suggest', room, item: item.id, text })
      setText(withoutSent(typedIn(place), text))
      setSent(true)
    })

  return (
    <Dialog
      title={`Промпт для «${item.pane?.title ?? ''}»`}
      onClose={onClose}
      className="talk-dialog"
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button
            kind="primary"
            disabled={busy || isSent || (!text.trim() && 'Сначала напишите предложение')}
            onClick={() => void suggest()}
          >
            {isSent ? 'Отправлено' : 'Предложить'}
          </Button>
        </>
      }
    >
      <Hint>Владелец увидит предложение и сам решит, вставить ли его. Enter за него никто не нажмёт.</Hint>
      <TextArea label="Промпт" value={text} maxLength={LONGEST_TEXT} rows={6} autoFocus onChange={setText} />
      {message && <Notice kind="fail">{message}</Notice>}
    </Dialog>
  )
}
