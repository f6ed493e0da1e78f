/** The one wording of decoded content, for logs, renderers and reply rows. */
export {
    DateLabel,
    DateTimeLabel,
    FormatObjectId,
    FormatObjectTypeName,
    ObjectLabel,
    PropertyLabel,
    TimeLabel,
} from './BasicLabels';
export { ValueLabel } from './ValueLabels';
export { SentenceWords, SpacedWords } from './Words';
export { FormatServiceName } from './ServiceNames';
export { BuildServiceSummary } from './ServiceSummaries';
