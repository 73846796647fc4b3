import { Fragment, type ReactNode } from 'react'

/** Text whose lines stay apart. */
export const Lines = ({ text }: { text: readonly string[] }) =>
  text.map((line, place) => (
    <Fragment key={line}>
      {place > 0 && <br />}
      {line}
    </Fragment>
  ))

interface StepTextProps {
  line: string
  heading: readonly string[]
  description: readonly string[]
  children?: ReactNode
}

export const StepText = ({ line, heading, description }: StepTextProps) => (
  <>
    <p className="onboarding-line">{line}</p>
    <h1 tabIndex={-1}>
      <Lines text={heading} />
    </h1>
    <p className="onboarding-text">
      <Lines text={description} />
    </p>
  </>
)
