import { createRoot } from 'react-dom/client'
import { Button, CopyButton, Dialog, Field, TextArea } from '#pages/kit/ui'

interface UndeliveredTask {
  /** The names of the program and of the workspace. */
  agent: string
  workspace: string
  text: string
  reason: string
}

/** Gives the user back a first task that its agent did not take. The launch screen is gone by then. */
export function showUndeliveredTask({ agent, workspace, text, reason }: UndeliveredTask): void {
  const root = createRoot(document.createElement('div'))
  const close = () => root.unmount()
  root.render(
    <Dialog
      title="Задача не отправлена"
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
