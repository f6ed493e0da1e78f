export * from './Messages';
export * from './Nodes';
export * from './Tree';
