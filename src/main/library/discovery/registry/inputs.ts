import { ownVariable } from '#main/library/items'
import { listOrEmpty } from '#shared/base'
import type { CatalogInput } from '#shared/library/items'
import { fieldsOf, lineOf } from './rows.ts'

const MOST_INPUTS = 32
/** Values are made of values: a few that name one another many times would be more than any memory holds. */
const MOST_VALUES = 200
const VALUE = 2000
const LABEL = 300
const PLACEHOLDER = /\{([^{}]*)\}/g

/** This one way of running a server can't be offered; its others can. */
export class Refused extends Error {}

export function refuseUnless(fits: unknown): asserts fits {
  if (!fits) throw new Refused()
}

/** Collects what the user must give for one way of running a server. */
export function createInputs(itemId: string) {
  const inputs: CatalogInput[] = []
  let placed = 0

  /** The text that stands in the configuration: each value of the user is a reference in it. */
  function place(specification: unknown, key: string, secret: boolean): string {
    const { value, variables, isSecret, isRequired, description, format, choices } = fieldsOf(specification)
    refuseUnless(specification === fieldsOf(specification) && inputs.length < MOST_INPUTS && placed++ < MOST_VALUES)
    refuseUnless(listOrEmpty(choices).length === 0 && (format === undefined || format === 'string'))

    if (value !== undefined) {
      const text = lineOf(value, VALUE)
      const known = fieldsOf(variables)
      // A key must never stand in the open.
      refuseUnless(text && !isSecret && (!secret || Object.keys(known).length > 0))
      return text.replace(PLACEHOLDER, (_, name: string) => {
        refuseUnless(Object.hasOwn(known, name))
        return place(known[name], `${key}_${name}`, secret)
      })
    }

    const env = ownVariable(itemId, key)
    refuseUnless(inputs.every((input) => input.env !== env))
    const label = lineOf(description, LABEL)
    inputs.push({
      key: env,
      env,
      type: secret || isSecret ? 'secret' : 'string',
      required: isRequired === true,
      labelRu: label ? `${key}: ${label}` : key,
    })
    return `\${${env}}`
  }

  return { inputs, place }
}

export type Inputs = ReturnType<typeof createInputs>
