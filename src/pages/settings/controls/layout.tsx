import { type ReactNode, useId } from 'react'

/** One block of a page; without anything to show in it, it isn't there. */
export const Group = ({ title, children }: { title?: string; children: ReactNode }) => (
  <section className="settings-group" aria-label={title}>
    {title && <h2>{title}</h2>}
    {children}
  </section>
)

export const Hint = ({ children }: { children: ReactNode }) => <p className="settings-hint">{children}</p>

export interface FieldProps {
  label: string
  hintText?: ReactNode
  children: ReactNode
}

export function Field({ label, hintText, children }: FieldProps) {
  const labelId = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset draws its legend in a place of its own
    <div className="settings-field" role="group" aria-labelledby={labelId}>
      <span id={labelId} className="settings-label">
        {label}
      </span>
      {children}
      {hintText && <Hint>{hintText}</Hint>}
    </div>
  )
}
