/*
 * Holds the words of the chat interface, grouped by the part that shows them. Fixed words are
 * plain strings, and those that depend on a name or a duration are functions that return the
 * finished sentence. The scenes look up elements by some of the same words, and the timeline test
 * compares whole labels, so a change of wording has to be carried over there.
 */
import type { Interruption } from '../../host/core/records/assistant-records.ts'

export const chatTexts = {
  label: 'Chat',
  selected: 'Selected: ',
  selectedElement: 'Selected element',
  queued: (text: string) => `Queued for later: ${text}`,
  notSent: (text: string) => `Not sent: ${text}`,
  afterCrash: 'Review the app before continuing.',
  activityTitle: 'Quorlin activity',
  activityText: 'Quorlin prepared an instruction for the agent.',
}

export const headerTexts = {
  openConversations: 'Open conversations',
  conversations: 'Conversations',
  newChat: 'New chat',
  updatingDesign: 'Updating app design',
  // Only null or undefined brings the fallback here, while the tooltip below also treats an empty
  // name as no design.
  designLabel: (design: string | undefined) => `Design: ${design ?? 'No design selected'}. Change design`,
  designTooltip: (design: string | undefined) => (design ? `Design: ${design}` : 'Choose a design'),
}

/**
 * Each phrase ends the sentence that cutOff begins, so it starts in lower case and has no full
 * stop. The Record type makes the compiler ask for a phrase when a new kind of interruption is
 * added.
 */
const interruptions: Record<Interruption, string> = {
  'recovery-point': 'to create a Recovery point',
  'recovery-restore': 'to restore a Recovery point',
  'checkpoint-restore': 'to restore a checkpoint',
  'design-change': 'to change the design',
  'shared-version': 'to install a new version of the app',
  'removed-access': 'because you lost access to this app',
  'model-providers': 'because Model providers were changed',
  'closed-app': 'because the app was closed',
  crash: 'because Quorlin ended unexpectedly',
}

export const timelineTexts = {
  messages: 'Messages',
  toEnd: 'Go to the latest message',
  thinking: 'Thinking',
  working: (duration: string) => `Working for ${duration}`,
  // The duration is null when no sensible length could be worked out, and the label then does
  // without it.
  worked: (duration: string | null) => (duration ? `Worked for ${duration}` : 'Worked'),
  stopped: (duration: string | null) =>
    duration ? `You stopped after ${duration}` : 'You stopped this reply',
  // The space belongs to the optional part, so leaving out the duration leaves no double space.
  // With 5s and "design-change" it reads "Stopped after 5s to change the design", and with null
  // "Stopped to change the design".
  cutOff: (by: Interruption, duration: string | null) =>
    `Stopped ${duration ? `after ${duration} ` : ''}${interruptions[by]}`,
}

export const cardTexts = {
  attachment: 'attachment',
  retry: 'Try again',
  showDetails: 'Show details',
  viewInstructions: 'View instructions',
  taskDone: 'Done',
  taskOpen: 'Not done',
}

export const emptyTexts = {
  blank: { title: 'What should we build?', line: "Describe an app in plain words and I'll create it." },
  shaped: {
    title: 'How can I help?',
    line: 'Ask about your app or its data, or tell me what you’d like to change.',
  },
  noModel: {
    title: 'Connect a model to begin',
    line: 'Sign in with a subscription or paste an API key — no restart needed.',
  },
  openProviders: 'Open Model providers',
  suggestions: [
    'Make me a habit tracker.',
    'Build a recipe box with tags.',
    'Help me keep a monthly budget.',
  ],
}

export const composerTexts = {
  placeholder: 'Describe an app, or ask for a change…',
  message: 'Message',
  attach: 'Attach image',
  removeAttachment: 'Remove attachment',
  removeSelected: 'Remove selected element',
  point: 'Point at UI',
  stopPointing: 'Cancel pointing',
  send: 'Send',
  stop: 'Stop',
  image: 'image',
  tooLarge: (name: string) => `${name} exceeds 5MB`,
  unreadable: (name: string) => `Could not read ${name}`,
  tooMany: 'Up to 6 images per message.',
}

export const conversationTexts = {
  title: 'Chats',
  search: 'Search chats…',
  noMatch: 'No chats match your search',
  none: 'No chats yet',
  untitled: 'Untitled',
  working: 'Working',
  options: 'Chat options',
  rename: 'Rename',
  name: 'Chat name',
  delete: 'Delete',
  deleteQuestion: (name: string) => `Delete “${name}”? This can’t be undone.`,
  openFailed: 'Couldn’t open the conversation',
  now: 'now',
  today: 'Today',
  yesterday: 'Yesterday',
  lastWeek: 'Previous 7 days',
  lastMonth: 'Previous 30 days',
}
