import type { ReactNode } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Notice } from './notice.tsx'
import type { Load } from './use-load.ts'
import './states.css'

/** Something runs whose end is not known; the text says what. */
export const Progress = ({ children }: { children: ReactNode }) => (
  <p className="ui-progress" role="status">
    {children}
  </p>
)

interface StateProps {
  icon?: IconName
  /** In place of the icon, where the state is a whole screen. */
  picture?: ReactNode
  title?: string
  /** What to do first, or what went wrong. */
  children: ReactNode
  /** Buttons, the main one first. */
  actions?: ReactNode
}

const State = ({ role, icon, picture, title, children, actions }: StateProps & { role?: 'alert' }) => (
  <div className="ui-state" role={role}>
    {icon && <Icon name={icon} size={32} stroke={1} />}
    {picture && (
      <span className="ui-state-picture" aria-hidden>
        {picture}
      </span>
    )}
    {title && <h2>{title}</h2>}
    <p>{children}</p>
    {actions && <div className="ui-state-actions">{actions}</div>}
  </div>
)

/** Fills an area that has nothing to show yet. */
export const EmptyState = (state: StateProps) => <State {...state} />

/** Fills an area whose content failed. A failure beside content that still works is a `Notice`. */
export const FailedState = (state: StateProps) => <State {...state} role="alert" />

interface LoadedProps<T> {
  load: Load<T>
  /** Shown until the first answer. */
  waiting: string
  /** Stands before the reason of a failure. */
  failed?: string
  children(value: T): ReactNode
}

/** The three states of a `useLoad`: progress, the failure with a retry, the content. */
export function Loaded<T>({ load: { value, error, reload }, waiting, failed, children }: LoadedProps<T>) {
  if (error) {
    return (
      <Notice kind="fail" action={{ label: 'Повторить', run: reload }}>
        {failed ? `${failed}: ${error}` : error}
      </Notice>
    )
  }
  return value === undefined ? <Progress>{waiting}</Progress> : children(value)
}
