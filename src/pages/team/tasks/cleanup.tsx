import { useState } from 'react'
import { Button, ConfirmButton, Field, Hint, Picker, useRunner } from '#pages/kit/ui'
import { messageOf, plural } from '#shared/base'
import type { OrphanCandidate } from '#shared/team/tasks'
import { Fold } from './fold.tsx'

/** Copies that no task needs any more: its own when it is over, and those on which it was checked. */
function Candidates({ roots }: { roots: readonly string[] }) {
  const { busy, message, run } = useRunner()
  const [root, setRoot] = useState(roots[0] ?? '')
  const [entries, setEntries] = useState<readonly OrphanCandidate[]>()
  /** The digest of the copy whose removal waits for a second click. */
  const [confirming, setConfirming] = useState('')

  /** A year of tasks leaves hundreds: nobody would confirm each. The others say what goes with them, and are asked about alone. */
  const lossless = entries?.filter(({ removable, losesNothing }) => removable && losesNothing) ?? []

  async function check() {
    setEntries(await yelto.taskOrphanCandidates(root))
    setConfirming('')
  }
  const cleanUp = ({ path, digest }: OrphanCandidate) =>
    yelto.taskCleanupCandidate({ root, path, digest, confirmed: true })
  const remove = (entry: OrphanCandidate) =>
    run(async () => {
      const kept = await cleanUp(entry)
      await check()
      return kept && `Копия удалена. Коммит ${kept.commit} сохранён: ${kept.retainedRef}`
    })
  const removeLossless = () =>
    run(async () => {
      const failures: string[] = []
      for (const entry of lossless) {
        // One that is in use again keeps no other.
        await cleanUp(entry).then(
          () => setEntries((shown) => shown?.filter(({ digest }) => digest !== entry.digest)),
          (error) => failures.push(messageOf(error)),
        )
      }
      await check()
      const removed = `Удалено копий: ${lossless.length - failures.length}. Все коммиты остались в Git.`
      return failures.length > 0 ? `${removed} Не удалено: ${failures.length}. ${failures[0]}` : removed
    })
  function choose(chosen: string) {
    setRoot(chosen)
    setEntries(undefined)
    setConfirming('')
  }

  return (
    <fieldset className="task-fields" disabled={busy}>
      <Hint>
        Копии завершённых задач и копии, на которых шли проверки. Все коммиты остаются в Git; что удалится, написано у
        каждой копии.
      </Hint>
      <Field label="Проект">
        <Picker
          label="Проект"
          value={root}
          options={roots.map((value) => ({ value, label: value }))}
          onChange={choose}
        />
      </Field>
      <Button disabled={!root && 'Сначала выберите проект'} onClick={() => run(check)}>
        Проверить копии
      </Button>
      {lossless.length > 1 && (
        <ConfirmButton
          label={`Очистить все, с которыми ничего не пропадёт: ${lossless.length}`}
          confirmLabel={`Удалить ${lossless.length} ${plural(lossless.length, 'папку', 'папки', 'папок')}? Вне Git там только сборки, пакеты и временные файлы`}
          onConfirm={removeLossless}
        />
      )}
      {entries?.length === 0 && <p>Неиспользуемых копий нет.</p>}
      {entries?.map((entry) => (
        <div key={entry.digest} className="task-role">
          <code>{entry.path}</code>
          <p>{entry.reason}</p>
          {entry.removable &&
            (confirming === entry.digest ? (
              <>
                <p>Удалить эту папку? Всё, что в ней закоммичено, останется в Git.</p>
                <div className="task-actions">
                  <Button kind="danger" onClick={() => remove(entry)}>
                    Подтверждаю удаление этой копии
                  </Button>
                  <Button onClick={() => setConfirming('')}>Отмена</Button>
                </div>
              </>
            ) : (
              <Button onClick={() => setConfirming(entry.digest)}>Очистить…</Button>
            ))}
        </div>
      ))}
      {message && <p role="status">{message}</p>}
    </fieldset>
  )
}

export const TaskCleanup = ({ roots }: { roots: readonly string[] }) => (
  <Fold summary="Очистка копий">
    <Candidates roots={roots} />
  </Fold>
)
