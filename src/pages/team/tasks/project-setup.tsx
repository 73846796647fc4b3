import { useEffect, useState } from 'react'
import { Button, Dialog, Field, Progress, Row, TextInput, Toggle, UNTICKED, VirtualList } from '#pages/kit/ui'
import { gotoThread, useChatSessions, useThreads } from '#pages/model/chats'
import { useStore } from '#pages/model/workspaces'
import { messageOf, plural } from '#shared/base'
import type { ChatEngineId } from '#shared/programs/chats'
import type { ProjectSetupPreview } from '#shared/team/tasks'

interface ProjectSetupProps {
  root: string
  engine: ChatEngineId
  instruction: string
  onClose(): void
  /** The folder is ready for tasks. */
  onReady(folder: string): void
}

/** For a folder that can't hold isolated tasks yet: gives it a repository, or does without isolation. */
export function ProjectSetup({ root, engine, instruction, onClose, onReady }: ProjectSetupProps) {
  const [preview, setPreview] = useState<ProjectSetupPreview>()
  const [busy, setBusy] = useState(true)
  const [error, setError] = useState('')
  const [confirmed, setConfirmed] = useState(false)

  useEffect(() => {
    let gone = false
    async function inspect() {
      try {
        const found = await yelto.projectSetupInspect(root)
        if (!gone) setPreview(found)
      } catch (failure) {
        if (!gone) setError(messageOf(failure))
      }
      if (!gone) setBusy(false)
    }
    void inspect()
    return () => {
      gone = true
    }
  }, [root])

  async function run(action: () => Promise<void>) {
    if (busy) return
    setBusy(true)
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(messageOf(failure))
      setConfirmed(false)
    }
    setBusy(false)
  }

  return (
    <Dialog title="Подготовка проекта" closeLabel="Закрыть подготовку" busy={busy} width={640} sticky onClose={onClose}>
      <fieldset className="task-fields" disabled={busy}>
        <code>{preview?.root ?? root}</code>
        {busy && <Progress>Проверяю файлы и Git…</Progress>}
        {error && <p role="alert">{error}</p>}
        {preview && <Readiness preview={preview} onReady={onReady} />}
        {preview?.state === 'folder' && (
          <FirstCommit
            preview={preview}
            confirmed={confirmed}
            onConfirm={setConfirmed}
            onCreate={(paths, author) =>
              run(async () => {
                const { root: folder, digest } = preview
                const made = await yelto.projectSetupInitialize({ root: folder, digest, paths, author, confirmed })
                if (made) onReady(made.root)
              })
            }
          />
        )}
        {preview && (
          <DirectChat
            onOpen={() =>
              run(async () => {
                const { workspaces } = useStore.getState()
                const workspaceId = workspaces.find((one) => !one.archived && one.root === root)?.id
                const id = await useThreads.getState().create({ workspaceId, cwd: preview.root, engine })
                if (!id) throw new Error('Не удалось создать чат. Файлы проекта не изменены.')
                useChatSessions.getState().setDraft(id, instruction)
                gotoThread(id)
                onClose()
              })
            }
          />
        )}
      </fieldset>
    </Dialog>
  )
}

function Readiness({ preview, onReady }: { preview: ProjectSetupPreview; onReady(folder: string): void }) {
  const { state, root, repository = '', checkpoint = '' } = preview
  if (state === 'repository') {
    return (
      <>
        <p>
          Git готов. Задачи используют последний коммит {checkpoint.slice(0, 8)}; незакоммиченные изменения остаются в
          исходной папке.
        </p>
        <Button kind="primary" onClick={() => onReady(root)}>
          Использовать изолированные задачи
        </Button>
      </>
    )
  }
  if (state === 'nested') {
    return (
      <>
        <p>Папка находится внутри другого репозитория:</p>
        <code>{repository}</code>
        <Button kind="primary" onClick={() => onReady(repository)}>
          Выбрать корень репозитория
        </Button>
      </>
    )
  }
  return (
    state === 'unborn' && (
      <p>
        Git уже создан, но первого коммита нет. Существующий индекс не будет изменён автоматически. Сделайте первый
        коммит в панели изменений или используйте обычный чат.
      </p>
    )
  )
}

interface FirstCommitProps {
  preview: ProjectSetupPreview
  confirmed: boolean
  onConfirm(on: boolean): void
  onCreate(paths: string[], author: { name: string; email: string }): void
}

function FirstCommit({ preview: { files }, confirmed, onConfirm, onCreate }: FirstCommitProps) {
  const [paths, setPaths] = useState<readonly string[]>([])
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const available = files.filter(({ excluded }) => !excluded).map(({ path }) => path)
  const chosen = new Set(paths)

  /** What changes after the confirmation was not confirmed. */
  function changing<T>(set: (value: T) => void) {
    return (value: T) => {
      set(value)
      onConfirm(false)
    }
  }
  const choose = changing(setPaths)

  return (
    <section className="task-fields" aria-label="Создать Git и первый коммит">
      <h3>Создать Git и первый коммит</h3>
      <p>
        Создаётся только каталог .git и ветка main. Выберите файлы исходного снимка. Другие файлы останутся на месте и
        не попадут в рабочие копии задач. Hooks и фильтры не запускаются; публикации в интернет нет.
      </p>
      <p>
        Проверка секретов не гарантирует их отсутствие: просмотрите выбранные файлы. Файлы .env, ключи, ссылки и
        известные каталоги сборок исключены.
      </p>
      <Row>
        <Button onClick={() => choose(available)}>Выбрать доступные ({available.length})</Button>
        <Button onClick={() => choose([])}>Снять выбор</Button>
      </Row>
      <VirtualList className="task-files" items={files} keyOf={({ path }) => path} rowHeight={20}>
        {({ path, size, excluded }) => (
          <Toggle
            label={`${path} · ${excluded ?? `${size} байт`}`}
            checked={chosen.has(path)}
            disabled={Boolean(excluded)}
            onChange={(on) => choose(on ? [...paths, path] : paths.filter((each) => each !== path))}
          />
        )}
      </VirtualList>
      <Field label="Имя автора">
        <TextInput label="Имя автора" maxLength={100} value={name} onChange={changing(setName)} />
      </Field>
      <Field label="Email автора коммита">
        <TextInput
          type="email"
          label="Email автора коммита"
          maxLength={200}
          value={email}
          onChange={changing(setEmail)}
        />
      </Field>
      <Toggle
        label={`Подтверждаю создание .git и ${paths.length > 0 ? `коммит ${paths.length} ${plural(paths.length, 'выбранного файла', 'выбранных файлов', 'выбранных файлов')}` : 'пустой первый коммит (копия задачи будет пустой)'}`}
        checked={confirmed}
        onChange={onConfirm}
      />
      <Button
        kind="primary"
        disabled={!name.trim() || !email.trim() ? 'Укажите имя и почту автора' : !confirmed && UNTICKED}
        onClick={() => onCreate([...paths], { name, email })}
      >
        Создать начальный снимок
      </Button>
    </section>
  )
}

function DirectChat({ onOpen }: { onOpen(): void }) {
  const [understood, setUnderstood] = useState(false)
  return (
    <section className="task-fields" aria-label="Работать прямо в папке">
      <h3>Работать прямо в папке</h3>
      <p>
        Обычный чат без Git и без изоляции. Агент сможет менять исходные файлы; автослияния и отдельного кандидата
        проверки нет. Задача попадёт только в черновик — запуск вручную.
      </p>
      <Toggle label="Понимаю: это исходная папка, не рабочая копия" checked={understood} onChange={setUnderstood} />
      <Button disabled={!understood && UNTICKED} onClick={onOpen}>
        Открыть чат в исходной папке
      </Button>
    </section>
  )
}
