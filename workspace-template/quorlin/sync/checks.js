// The server judges all that reaches it. These checks are for what JSON would lose on the way there.

const refusal = (code, message) => Object.assign(new Error(message), { code, status: 400 })

/**
 * Passes {} and Object.create(null), but not lists, Dates or class instances. An object made in
 * another frame fails as well, since its Object.prototype is a different one.
 */
const isPlain = (value) =>
  value !== null &&
  typeof value === 'object' &&
  [Object.prototype, null].includes(Object.getPrototypeOf(value))

/** What in a value JSON would drop or turn into something else, and what to write instead. */
function lostInJson(value, depth = 0) {
  // JSON.stringify would write NaN and Infinity as null without any error.
  if (typeof value === 'number' && !Number.isFinite(value)) return `${value}: write a finite number, or null`
  if (['bigint', 'function', 'symbol'].includes(typeof value))
    return `a ${typeof value}: write a text, a number, a boolean, null, a list or a plain object`
  // Undefined passes here too; checkPatch refuses it where it stands directly as a field.
  if (value === null || typeof value !== 'object') return null
  // This has to come before the test for plain objects, which would refuse every Date. JSON turns
  // a valid one into ISO text and an invalid one into null.
  if (value instanceof Date)
    return Number.isNaN(+value) ? 'an invalid Date: write a valid one, or null' : null
  if (value instanceof Set) return 'a Set: write [...set]'
  if (value instanceof Map) return 'a Map: write Object.fromEntries(map)'
  if (value instanceof Promise) return 'a promise: await it first'
  if (value instanceof Blob || value instanceof ArrayBuffer || ArrayBuffer.isView(value))
    return 'bytes: store them with uploadFile, and keep the reference that it gives'
  if (!Array.isArray(value) && !isPlain(value))
    return `an instance of ${value.constructor?.name}: write a text or a plain object`
  // Ends the recursion for an object that contains itself. Texts, numbers and the like have
  // returned before this, so only the nesting of lists and objects counts.
  if (depth > 100) return 'something that is nested too deeply, or contains itself'
  for (const member of Object.values(value)) {
    // The first problem found goes up unchanged, without its path: for { sizes: [1, NaN] } the
    // message names the field "sizes" and NaN.
    const problem = lostInJson(member, depth + 1)
    if (problem) return problem
  }
  return null
}

export function checkId(id) {
  if (typeof id !== 'string')
    throw refusal('INVALID_RECORD', 'A record’s id is a text: pass record.id, or String(id)')
}

export function checkFields(fields) {
  if (!isPlain(fields))
    throw refusal('INVALID_RECORD', 'A record’s fields are a plain object, like { title: "Milk" }')
  for (const [name, value] of Object.entries(fields)) {
    const problem = lostInJson(value)
    if (problem) throw refusal('INVALID_RECORD', `The field "${name}" holds ${problem}`)
  }
}

/**
 * Stricter than checkFields, because JSON leaves out a key whose value is undefined: a patch of {
 * due: undefined } would arrive as {} and change nothing.
 */
export function checkPatch(fields) {
  checkFields(fields)
  const name = Object.keys(fields).find((name) => fields[name] === undefined)
  if (!name) return
  const message = `The field "${name}" is undefined: write null to empty it, or leave it out to keep it`
  throw refusal('INVALID_RECORD', message)
}

export function checkQuery(query) {
  if (!isPlain(query)) throw refusal('INVALID_QUERY', 'A query is an object like { where: { done: false } }')
  if (query.orderBy && typeof query.orderBy !== 'string')
    throw refusal('INVALID_QUERY', '"orderBy" names one field, like "due", or "-due" for the highest first')
  // A function as "where" ends here, since JSON can't carry it. A missing "where" passes.
  if (lostInJson(query.where)) {
    const message =
      '"where" only finds equal values, like { done: false }. For any other test, filter the list'
    throw refusal('INVALID_QUERY', message)
  }
}
