export const chatTexts = {
  label: 'Chat',
  point: 'Point at UI',
  stopPointing: 'Cancel pointing',
  selected: 'Selected: ',
  removeSelected: 'Remove selected element',
  selectedElement: 'Selected element',
  emptyTitle: 'Show what you mean',
  emptyText: 'Press Point at UI, then click any part of your app.',
}
