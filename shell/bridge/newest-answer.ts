/**
 * Numbers the calls of one kind. A call asks for its test when it starts and makes it once when it is
 * answered: false means that a later call was answered first, and this answer is out of date.
 */
export function newestAnswer(): () => () => boolean {
  let started = 0
  let answered = 0
  return () => {
    const number = ++started
    return () => {
      if (number < answered) return false
      answered = number
      return true
    }
  }
}
