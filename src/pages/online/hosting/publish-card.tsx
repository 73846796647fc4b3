import { useCallback, useState } from 'react'
import { pickFolder } from '#pages/kit/system'
import {
  Button,
  CopyButton,
  Field,
  Notice,
  Picker,
  Row,
  TextInput,
  Toggle,
  useLoad,
  useTellWhenGone,
} from '#pages/kit/ui'
import { useProjectFolders } from '#pages/model/workspaces'
import { useUnreleasedIn } from '#pages/project/git'
import {
  HOSTING_APP_NAME,
  type HostingJob,
  type HostingServer,
  hostingAppName,
  isNameTaken,
  knownAppName,
} from '#shared/online/hosting'
import { errText } from './format.ts'
import { type Jobs, newestJob } from './jobs.ts'
import { Failure, Log, WebLink } from './parts.tsx'

interface Props {
  servers: readonly HostingServer[]
  /** After a start of the application it is not known yet where the project runs, and under which name. */
  isLooking: boolean
  jobs: Jobs
  sshAvailable: boolean
  onPublished(): void
}

const notPublished = (app: string, reason: string) => `Приложение ${app} не опубликовано: ${reason}`

function Outcome({ job: { state, lines, error, result } }: { job: HostingJob }) {
  const { app, notice, envKeys, envKept, left } = result ?? {}
  return (
    <div className="hosting-job" data-state={state}>
      <Failure>{state === 'failed' && error}</Failure>
      <Log lines={lines} />
      {state === 'done' && app && (
        <p className="hosting-published">
          {app.url ? (
            <>
              Опубликовано: <WebLink address={app.url} /> <CopyButton compact text={app.url} />
            </>
          ) : (
            'Фоновый процесс запущен'
          )}
        </p>
      )}
      {notice && <p>{notice}</p>}
      {envKeys && envKeys.length > 0 && <p>Переменные: {envKeys.join(', ')}</p>}
      {envKept && <p>На сервере другие значения, и они оставлены: {envKept.join(', ')}</p>}
      {left && <p>Не отправлены: {left.join('; ')}</p>}
    </div>
  )
}

/** Puts a project's folder onto a server. */
export function PublishCard({ servers, isLooking, jobs, sshAvailable, onPublished }: Props) {
  const { roots, active } = useProjectFolders()
  const [folder, setFolder] = useState(active)
  const [typed, setTyped] = useState<string>()
  const [chosen, setChosen] = useState('')
  const [syncEnv, setSyncEnv] = useState(true)
  const [failed, setFailed] = useState<{ app: string; serverId: string; text: string }>()
  const [pressedAt, setPressedAt] = useState(0)
  const [publishing, setPublishing] = useState(false)
  const tellWhenGone = useTellWhenGone()
  // An agent has said that it is done, and the user would look for its work on the site.
  const missing = useUnreleasedIn(folder)

  // Servers know a folder by its real path, and the user may have opened it through a link.
  const askSource = useCallback(async () => {
    const source = folder && (await yelto.hostingSource(folder).catch(() => folder))
    return { folder, source }
  }, [folder])
  const real = useLoad(askSource).value
  const source = real?.folder === folder ? real.source : ''

  // Also what stood there without a choice: another server never takes its place unseen.
  if (!chosen && servers[0]) setChosen(servers[0].id)
  const server = servers.find(({ id }) => id === chosen)
  const name = typed ?? knownAppName(hostingAppName(folder), source, server?.apps ?? [])
  const isNamed = HOSTING_APP_NAME.test(name)
  const publishedOn = ({ apps }: HostingServer) => apps.find((app) => app.source === source)
  const isNew = server && !publishedOn(server)
  const elsewhere = isNew && servers.find(publishedOn)
  const job = newestJob(
    jobs,
    ({ kind, serverId, app, startedAt }) =>
      kind === 'deploy' && serverId === server?.id && app === name && startedAt >= pressedAt - 1_000,
  )
  /** The user may have chosen another project meanwhile, which has not failed. */
  const isOther = failed && (failed.app !== name || failed.serverId !== server?.id)
  const folders = [...(roots.includes(folder) ? [] : [folder]), ...roots]

  /** The name belongs to another project there, which gives way only when the user says so. */
  const isTaken = job?.root === folder && job.state === 'failed' && isNameTaken(job.error ?? '')

  async function publish(replace = false) {
    if (!server || !folder) return
    setFailed(undefined)
    setPressedAt(Date.now())
    setPublishing(true)
    try {
      const { notice } = await yelto.hostingDeploy({ serverId: server.id, root: folder, name, syncEnv, replace })
      onPublished()
      if (notice) tellWhenGone(`Приложение ${name} опубликовано. ${notice}`)
    } catch (failure) {
      const text = errText(failure)
      setFailed({ app: name, serverId: server.id, text })
      tellWhenGone(notPublished(name, text))
    } finally {
      setPublishing(false)
    }
  }

  const lacking =
    (!folder && 'Сначала выберите папку проекта') ||
    (!isNamed && 'Исправьте имя приложения') ||
    (!server && 'Сначала подключите или закажите сервер') ||
    (!sshAvailable && 'Для публикации нужна программа ssh') ||
    (isNew && (isLooking || !source) && 'Смотрю, что уже работает на серверах…')

  return (
    <section className="ui-card hosting-card" aria-label="Публикация">
      <Field label="Папка проекта">
        <Row>
          <Picker
            label="Папка проекта"
            value={folder}
            options={folders.map((value) => ({ value, label: value || 'Выберите папку' }))}
            onChange={setFolder}
          />
          <Button icon="folder" onClick={async () => setFolder((await pickFolder()) || folder)}>
            Другая…
          </Button>
        </Row>
      </Field>
      <div className="hosting-fields">
        <Field label="Имя приложения">
          <TextInput
            label="Имя приложения"
            value={name}
            aria-invalid={!isNamed}
            onChange={(text) => setTyped(text.toLowerCase())}
          />
        </Field>
        <Field label="Сервер">
          <Picker
            label="Сервер"
            value={server?.id ?? ''}
            disabled={servers.length === 0}
            options={[
              ...(server
                ? []
                : [{ value: '', label: chosen ? 'Выбранный сервер недоступен' : 'Нет готовых серверов' }]),
              ...servers.map(({ id, name: label, host }) => ({ value: id, label: `${label} · ${host}` })),
            ]}
            onChange={setChosen}
          />
        </Field>
      </div>
      {missing && (
        <Notice kind="warn">
          {`Опубликуется папка проекта без работы, которая есть только у агентов. Чтобы она вошла, попросите их перенести её в папку проекта.\n${missing}`}
        </Notice>
      )}
      {elsewhere && (
        <Notice kind="warn">
          {`Этот проект уже опубликован на сервере ${elsewhere.name} как ${publishedOn(elsewhere)?.name}. На сервере ${server.name} появится второй такой же.`}
        </Notice>
      )}
      <footer>
        <Toggle
          label="Перенести переменные из .env на сервер (сам файл .env не отправляется)"
          checked={syncEnv}
          onChange={setSyncEnv}
        />
        <Button kind="primary" disabled={publishing || lacking} onClick={() => publish()}>
          {publishing ? 'Публикую…' : 'Опубликовать'}
        </Button>
      </footer>
      {server && isNamed && (
        <p className="ui-hint">
          Адрес: https://{name}.{server.appsDomain || '…'}
        </p>
      )}
      <p className="ui-hint">
        Что приложение записывает само (базу SQLite, загрузки), новая версия получает только в папке из переменной
        DATA_DIR.
      </p>
      {!sshAvailable && (
        <Failure>В системе нет клиента SSH. В Windows включите компонент «Клиент OpenSSH» в параметрах.</Failure>
      )}
      {isOther && <Failure>{notPublished(failed.app, failed.text)}</Failure>}
      {!isOther && !job?.error && <Failure>{failed?.text}</Failure>}
      {job && <Outcome job={job} />}
      {isTaken && (
        <Row>
          <Button kind="danger" disabled={publishing} onClick={() => publish(true)}>
            {`Заменить приложение ${name}`}
          </Button>
        </Row>
      )}
    </section>
  )
}
