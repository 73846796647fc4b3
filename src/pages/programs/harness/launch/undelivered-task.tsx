import { createRoot } from 'react-dom/client'
import { Button, CopyButton, Dialog, Field, TextArea } from '#pages/kit/ui'

export interface FirstTask {
  /** The names of the program and of the workspace. */
  agent: string
  workspace: string
  text: string
}

interface Undelivered {
  title: string
  reason: string
  onClose(): void
}

/** Gives the user back a first task that its agent did not take. The launch screen is gone by then. */
export function showUndeliveredTask(task: FirstTask, { title, reason, onClose }: Undelivered): void {
  const { agent, workspace, text } = task
  const root = createRoot(document.createElement('div'))
  const close = () => {
    root.unmount()
    onClose()
  }
  root.render(
    <Dialog
      title={title}
      sticky
      onClose={close}
      footer={
        <>
          <CopyButton text={text} />
          <Button onClick={close}>Закрыть</Button>
        </>
      }
    >
      <Field
        label={`${agent} в воркспейсе «${workspace}»: ${reason}`}
        hintText="Скопируйте задачу и вставьте её в терминал, когда агент будет готов."
      >
        <TextArea label="Текст задачи" value={text} rows={6} readOnly onChange={() => {}} />
      </Field>
    </Dialog>,
  )
}
