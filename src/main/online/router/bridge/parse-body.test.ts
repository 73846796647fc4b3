import { expect, test } from 'vitest'
import { parseBody } from './parse-body.ts'

const parsed = (parse: () => unknown): unknown => {
  try {
    return parse()
  } catch {
    return 'refused'
  }
}

test.each([
  '{"stream":true,"messages":[{"content":"при,вет]"},[1,[2]],"}",null],"tools":[],"max":5}',
  ' { "system" : [ "a\\\\" , "b\\",]" , { } ] , "system" : [ 7 ] , "x" : { "y" : [ 1 , 2 ] } } ',
  '{"__proto__":[{"a":1}],"10":["later"],"2":["first"]}',
  '[[1,2],[3]]',
  '"text"',
  'null',
  '',
  '{"a":[1,]}',
  '{"a":[,1]}',
  '{"a":[1}',
  '{"a":[{]}]}',
  '{"a":[1 2]}',
  '{"a":["open]}',
  '{"a":[1]]}',
  '{"a":[1]}}',
  '{"a":[1],"b"}',
])('%s is read as JSON.parse reads it', (text) => {
  expect(parsed(() => parseBody(Buffer.from(text)))).toStrictEqual(parsed(() => JSON.parse(text)))
})
