export * from './share-sheet.web';
