import { Component, type ErrorInfo, type ReactNode } from 'react'
import { reportCrash } from '#pages/kit/system'
import { Button } from './button.tsx'
import { FailedState } from './states.tsx'

interface Props {
  /** For an optional layer: a failure hides it and shows no message. */
  silent?: boolean
  label?: string
  /** Offers to close what failed. */
  onClose?(): void
  children: ReactNode
}

interface State {
  failure?: { error: unknown }
}

/** Keeps a render error inside one region of the page; the others go on. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = {}

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reportCrash('region', error, `\n${componentStack ?? ''}`)
  }

  retry = () => this.setState({ failure: undefined })

  override render() {
    const { silent, label = 'Панель дала сбой', onClose, children } = this.props
    const { failure } = this.state
    if (!failure) return children
    if (silent) return null
    const { error } = failure
    return (
      <FailedState
        title={label}
        actions={
          <>
            <Button kind="primary" onClick={this.retry}>
              ↻ Повторить
            </Button>
            {onClose && (
              <Button
                onClick={() => {
                  this.retry()
                  onClose()
                }}
              >
                Закрыть
              </Button>
            )}
          </>
        }
      >
        {(error instanceof Error && error.message) || String(error)}
      </FailedState>
    )
  }
}
