import { useState } from 'react'
import { Button, Dialog, TextArea } from '#pages/kit/ui'

interface Props {
  onReport(reason: string): void
  onClose(): void
}

/** Without a reason nothing is reported. */
export function ReportDialog({ onReport, onClose }: Props) {
  const [reason, setReason] = useState('')
  function report() {
    if (reason) onReport(reason)
    onClose()
  }
  return (
    <Dialog
      title="Пожаловаться: что не так?"
      onClose={onClose}
      className="talk-dialog"
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button kind="primary" disabled={!reason && 'Сначала выберите причину'} onClick={report}>
            Пожаловаться
          </Button>
        </>
      }
    >
      <TextArea label="Что не так" value={reason} rows={3} autoFocus onChange={setReason} onEnter={report} />
    </Dialog>
  )
}
