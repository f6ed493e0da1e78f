export * from './Forms';
export * from './propertyBounds';
export * from './Refusal';
export * from './stackTarget';
export * from './TaskFields';
export * from './unsegmentedRequest';
