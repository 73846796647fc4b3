import { Button } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'

/** The main window without any workspace. */
export const StartView = () => (
  <main className="page-message">
    <h1>Начни с проекта</h1>
    <p>Воркспейс собирает агентов и терминалы одной папки.</p>
    <Button kind="primary" icon="plus" onClick={() => useStore.getState().openNewWorkspace()}>
      Новый воркспейс
    </Button>
  </main>
)
