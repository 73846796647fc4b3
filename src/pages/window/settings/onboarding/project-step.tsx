import { Icon } from '#pages/kit/icons'
import { Button, Notice, Progress } from '#pages/kit/ui'
import { InstallHelp } from '#pages/model/programs'
import type { ProgramCheck } from '#shared/programs/engines'
import { programCan } from '#shared/programs/harness'
import { Lines, StepText } from './step.tsx'
import type { FirstProject } from './use-first-project.ts'
import type { Programs } from './use-programs.ts'
import './programs.css'

interface ProjectStepProps {
  programs: Programs
  project: FirstProject
  onSkip(): void
}

export const ProjectStep = ({ programs, project: { picking, error, start }, onSkip }: ProjectStepProps) => (
  <div className="onboarding-step">
    <span className="onboarding-folder">
      <Icon name="folder" size={24} />
    </span>
    <StepText
      line="ОТ ИДЕИ — К ПЕРВОМУ ШАГУ"
      heading={['Начнём с вашего проекта.']}
      description={[
        'Выберите папку проекта или новую пустую папку.',
        'Мы откроем рабочее пространство с первой панелью агента.',
      ]}
    />
    <ProgramBlock programs={programs} disabled={picking} />
    <div className="onboarding-buttons">
      <Button kind="primary" size="large" icon="folder" disabled={picking} onClick={start}>
        {picking ? 'Открываем…' : 'Выбрать папку и начать'}
      </Button>
      <Button size="large" disabled={picking} onClick={onSkip}>
        Открыть без проекта
      </Button>
    </div>
    {error && <Notice kind="fail">{error}</Notice>}
    <small>
      <Lines
        text={['Проекты хранятся на вашем компьютере.', 'Для работы ИИ-агентов может потребоваться вход в их сервисы.']}
      />
    </small>
  </div>
)

function ProgramBlock({ programs, disabled }: { programs: Programs; disabled: boolean }) {
  const { value: rows = [], loading: checking, error, reload: check } = programs
  const note = noteOn(rows)
  return (
    <section className="onboarding-programs" aria-label="Проверка инструментов" aria-busy={checking}>
      <header>
        <h2>Готовность к работе</h2>
        <Button kind="quiet" icon="refresh" disabled={checking || disabled} onClick={check}>
          {checking ? 'Проверяю…' : 'Проверить снова'}
        </Button>
      </header>
      {error ? (
        <Notice kind="fail">{error}</Notice>
      ) : checking ? (
        <Progress>Ищем установленные инструменты…</Progress>
      ) : (
        <>
          <div className="onboarding-program-rows">
            {rows.map((row) => (
              <ProgramRow key={row.name} row={row} />
            ))}
          </div>
          {note && <p className="onboarding-note">{note}</p>}
        </>
      )}
    </section>
  )
}

function noteOn(rows: readonly ProgramCheck[]): string | undefined {
  if (rows.length === 0) return
  if (!rows.some(({ name, found }) => found && programCan(name, 'inMenus'))) {
    return 'Для работы нужен хотя бы один агент — Claude Code, Codex или OpenCode. Выберите папку проекта: там его можно установить одной кнопкой.'
  }
  return rows.some(({ found, required }) => !found && required)
    ? 'Некоторые инструменты не найдены. Установите их и повторите проверку, либо продолжите настройку позже.'
    : undefined
}

const ProgramRow = ({ row: { label, hint, install, found, required } }: { row: ProgramCheck }) => (
  <div className="onboarding-program" data-state={found ? 'found' : required ? 'needed' : 'optional'}>
    <Icon name={found ? 'check' : 'info'} />
    <strong>{label}</strong>
    <span>{found ? 'Готово' : required ? 'Нужно установить' : 'Не установлен'}</span>
    {hint && <small>{hint}</small>}
    {install && <InstallHelp {...install} />}
  </div>
)
