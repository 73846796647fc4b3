import { Button, EmptyState } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'

/** The main window without any workspace. */
export const StartView = () => (
  <EmptyState
    title="Начни с проекта"
    actions={
      <Button kind="primary" icon="plus" onClick={() => useStore.getState().openNewWorkspace()}>
        Новый воркспейс
      </Button>
    }
  >
    Воркспейс собирает агентов и терминалы одной папки.
  </EmptyState>
)
