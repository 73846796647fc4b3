import { useCallback } from 'react'
import { Button, Loaded, useLoad } from '#pages/kit/ui'
import { Inset } from '../inset.tsx'
import { useBoard } from './board-store.ts'

interface RemovalProps {
  /** The panel's place among those of the board. */
  place: string
  /** All tasks that go. */
  ids: readonly string[]
  question: string
  confirm: string
  request(discard: boolean): Promise<unknown> | undefined
}

/** Asks before something goes for good, and names the files that nobody else has. */
export function Removal({ place, ids, question, confirm, request }: RemovalProps) {
  const busy = useBoard((board) => board.busy !== '')
  const { run, closePanel } = useBoard.getState()
  const key = ids.join(' ')
  const files = useLoad(useCallback(() => yelto.tasksOnlyInCopies(key.split(' ')), [key]))
  const close = () => closePanel('remove')
  const remove = (discard: boolean) =>
    run(place, async () => {
      await request(discard)
      close()
    })
  return (
    <Inset label="Удаление" onClose={close}>
      <p>{question}</p>
      <Loaded load={files} waiting="Ищу незакоммиченные файлы…" failed="Рабочая копия не читается">
        {(lost) => (
          <>
            {lost.length > 0 && (
              <>
                <p>Пропадут файлы, которых нет ни в одном коммите:</p>
                <pre>{lost.join('\n')}</pre>
              </>
            )}
            <div className="task-actions">
              <Button size="small" kind="danger" disabled={busy} onClick={() => remove(lost.length > 0)}>
                {confirm}
              </Button>
              <Button size="small" onClick={close}>
                Отмена
              </Button>
            </div>
          </>
        )}
      </Loaded>
    </Inset>
  )
}
