import { Toggle } from '#pages/kit/ui'
import { asWritten } from '#shared/base'
import type { WorkspaceProfile } from '#shared/team/tasks'
import { Fold } from '../fold.tsx'
import { usesPrivateData } from './draft.ts'

const Commands = ({ title, commands }: { title: string; commands: readonly string[] }) =>
  commands.length > 0 && (
    <div>
      {title}
      <pre>{asWritten(commands.join('\n'))}</pre>
    </div>
  )

const listed = (names: readonly string[]) => names.join(', ') || 'нет'

interface ProfileViewProps {
  profile: WorkspaceProfile
  privateData: boolean
  onPrivateData(allowed: boolean): void
}

/** What the project's committed settings will do with the task's copy. */
export function ProfileView({ profile, privateData, onPrivateData }: ProfileViewProps) {
  const { present, checkpoint, config } = profile
  return (
    <Fold
      unfolded
      summary={`${present ? '.yelto/workspace.json' : 'Без профиля рабочей копии'} · ${checkpoint.slice(0, 8)}`}
    >
      <p>
        Используется профиль из последнего коммита. Команды имеют права обычного локального процесса, это не песочница.
      </p>
      <Commands title="setup:" commands={config.setup} />
      <Commands title="run:" commands={config.run ? [config.run] : []} />
      <Commands title="archive (только при отдельном подтверждении):" commands={config.archive} />
      {config.ports.length > 0 && (
        <p>
          Предпочтительные порты: {config.ports.map(({ name, port }) => `${name}: ${port}`).join(', ')}. При запуске
          свободные порты передаются в YELTO_PORT_ИМЯ; приложение должно читать эти переменные.
        </p>
      )}
      {config.ports.map(
        ({ name, health }) =>
          health && (
            <p key={name}>
              HTTP readiness {name}: GET {health.path} → {health.status}
              {health.contains !== undefined && `, ответ содержит ${JSON.stringify(health.contains)}`}
            </p>
          ),
      )}
      {usesPrivateData(profile) && (
        <>
          <p>
            Приватные файлы: {listed(config.copyFiles)}. Переменные: {listed(config.env)}.
          </p>
          <Toggle
            label="Разрешаю только перечисленные файлы и переменные для этой задачи и её проверок"
            checked={privateData}
            onChange={onPrivateData}
          />
        </>
      )}
    </Fold>
  )
}
